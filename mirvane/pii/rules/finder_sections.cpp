// The sections "date_rules" and "number_rules": patterns for what the network may have missed.
#include <fmt/format.h>

#include "pii/rules/sections.h"

namespace talvo::nn {
namespace {

using enum CaseMode;

// May is left out, since "may" is also a verb.
constexpr std::string_view kMonths =
    "January|February|March|April|June|July|August|September|October|November|December";
constexpr std::string_view kShortMonths = "Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sep|Oct|Nov|Dec";

// "5 March", "12th of January 2024", but not in square brackets.
RegexRule DayAndMonthRule() {
  // The raw strings are arguments and not part of the format, so that fmt doesn't take the braces
  // of "{1,2}" and "{2}" for placeholders. The year is optional: "5 March 2024" is found whole,
  // while "5 March 1850" gives "5 March". The closing word boundary keeps "5 Marble" from passing
  // as "5 Mar".
  const std::string expression =
      fmt::format("{}{}|{}{}", R"(\b\d{1,2}(?:st|nd|rd|th)?(?:\s+of)?\s+(?:)", kMonths, kShortMonths,
                  R"()(?:(?:\s+of)?\s+(?:19|20)\d{2})?\b(?!\]))");
  // The look-behind check is set by hand, as the expression never goes through strip_lookbehinds.
  // "DATE" is a tag here, not a replacement format.
  return {Compile(expression, kPlainIgnoring), "DATE", StrippedPattern::LBType::NotAfterBracket};
}

DateRules ReadDateRules(const Section& section) {
  DateRules dates;
  section.Read("kept_date_dob_sentinel_wrap", dates.kept_date_dob_sentinel_wrap);
  for (const Section& rule : section.List("apply_extra_rules"))
    dates.apply_extra_rules.push_back({Compile(rule.Text("pattern"), kMarkerRule), rule.Text("replacement")});
  dates.find_entity_patterns = ReadRegexRules(section.List("find_entity_patterns"), kMarkerRule, "tag");
  // Added behind the document's own patterns, so the list is never empty and the date count in
  // LogSummary includes this rule.
  dates.find_entity_patterns.push_back(DayAndMonthRule());
  return dates;
}

DigitCountRule ReadDigitCountRule(const Section& section) {
  DigitCountRule rule;
  for (const Section& count : section.List("digit_counts")) rule.digit_counts.push_back(count.AsInteger());
  rule.context_pattern = Compile(section.Text("context_pattern"), kMarkerRemoval);
  rule.tag = section.Text("tag");
  return rule;
}

DigitCountClassifier ReadDigitCountClassifier(const Section& section) {
  DigitCountClassifier classifier;
  // Keeps the bare pattern without the check, so a look-behind in this expression is cut out and
  // has no effect. ReadStandaloneNumber keeps the whole rule instead.
  classifier.digit_sequence_pattern = CompileStripped(section.Text("digit_sequence_pattern"), kPlain).pattern;
  section.Read("min_digits", classifier.min_digits);
  section.Read("context_chars_before", classifier.context_chars_before);
  section.Read("context_chars_after", classifier.context_chars_after);
  for (const Section& rule : section.List("rules")) classifier.rules.push_back(ReadDigitCountRule(rule));
  return classifier;
}

// Finds one of the words at the end of a text, where a linking word may follow it: "the reference is ".
Pattern EndingInOneOf(std::vector<std::string> words) {
  // The words are plain text and may hold characters with a meaning in expressions: unescaped, the
  // period of "no." would match any character. The vector is a copy, so the caller's words stay as
  // they are.
  for (std::string& word : words) word = regex_escape(word);
  // The list must hold at least one word, as an empty group would fit every text. With "reference"
  // listed, "the reference is " fits through the word, " is" and the last blank, but "reference
  // number " doesn't.
  return Compile(
      fmt::format(R"((?:{})(?:\s+(?:is|was|are|of|for|about|around|at))?\s*$)", fmt::join(words, "|")),
      kPlainIgnoring);
}

StandaloneNumber ReadStandaloneNumber(const Section& section) {
  StandaloneNumber number;
  number.rule = CompileStripped(section.Text("pattern"), kPlain);
  section.Read("enabled", number.enabled);
  section.Read("min_digits", number.min_digits);
  // The words after a number are read only together with those before it; a section with just
  // "operational_context_after" gets neither.
  if (!section.Has("operational_context_before")) return number;
  number.operational_context_before = EndingInOneOf(section.Texts("operational_context_before"));
  for (const std::string& after : section.Texts("operational_context_after")) {
    // Unlike the words before, these are expressions and aren't escaped. The group holds
    // alternatives together under the anchor: "days|weeks" must follow the number directly, with
    // at most blanks between, whereas without the group "weeks" would be found anywhere.
    number.operational_context_after.push_back(
        Compile(R"(^\s*(?:)" + strip_lookbehinds(after).pattern + ")", kPlainIgnoring));
  }
  return number;
}

ThreeDigitNumber ReadThreeDigitNumber(const Section& section) {
  // Both context patterns may be missing, and a default Pattern then takes their place.
  const auto optional_pattern = [&section](const char* key) {
    return section.Has(key) ? CompileStripped(section.Text(key), kMarkerRemoval).pattern : Pattern();
  };
  ThreeDigitNumber number;
  number.pattern = CompileStripped(section.Text("pattern"), kPlain);
  section.Read("context_chars_before", number.context_chars_before);
  section.Read("context_chars_after", number.context_chars_after);
  number.operational_before_pattern = optional_pattern("operational_before_pattern");
  number.operational_after_pattern = optional_pattern("operational_after_pattern");
  return number;
}

NumberRules ReadNumberRules(const Section& section) {
  NumberRules numbers;
  numbers.dollar_amount_pattern = CompileStripped(section.Text("dollar_amount_pattern"), kPlain).pattern;
  numbers.digit_count_classifier = ReadIfPresent(section, "digit_count_classifier", ReadDigitCountClassifier);
  numbers.structured_patterns = ReadRegexRules(section.List("structured_patterns"), kPlain, "tag");
  // The one part that has to be there as an object of its own. It is switched off by its "enabled"
  // key and not by leaving it out.
  numbers.standalone_number = ReadStandaloneNumber(section.Required("standalone_number"));
  numbers.three_digit_number = ReadIfPresent(section, "three_digit_number", ReadThreeDigitNumber);
  return numbers;
}

}  // namespace

void ReadFinderSections(const Section& document, PIIRules& rules) {
  rules.date_rules = ReadDateRules(document.Required("date_rules"));
  rules.number_rules = ReadNumberRules(document.Required("number_rules"));
}

}  // namespace talvo::nn
