// The section "context_aware": which words make a date or an amount personal, and how far to look for them.
#include "pii/rules/sections.h"

namespace talvo::nn {
namespace {

// Reads the section "context_aware" into rules.context_aware: the windows first, then two
// patterns, then the classifiers for dates and amounts, which share ReadClassifier for the tags
// and patterns they have in common. Of each expression in a list compile_patterns keeps only the
// stripped pattern, and nothing else that CompileStripped returns. The section itself is required,
// but either classifier may be missing.
std::vector<Pattern> compile_patterns(const std::vector<std::string>& expressions) {
  std::vector<Pattern> patterns;
  for (const std::string& expression : expressions)
    patterns.push_back(CompileStripped(expression, CaseMode::kPlainIgnoring).pattern);
  return patterns;
}

void ReadWindows(const Section& section, ContextAware& context) {
  // Windows are counted in words or in characters. The type "word" wins even if character windows
  // are given as well, and with neither the defaults stay.
  if (section.HasText("context_window_type", "word")) {
    section.Read("context_window_words_before", context.general_words_before);
    section.Read("context_window_words_after", context.general_words_after);
  } else if (section.Has("context_window_before")) {
    context.word_windows = false;
    // Once context_window_before is there, context_window_after is required too.
    context.chars_before = section.Required("context_window_before").AsInteger();
    context.chars_after = section.Required("context_window_after").AsInteger();
  }
  // The general window has to be read by now, as it is the default for both. With 6 words in
  // general and 10 for dates, dates get 10 and amounts keep 6.
  context.words_before_date = context.words_before_amount = context.general_words_before;
  section.Read("context_window_words_before_date", context.words_before_date);
  section.Read("context_window_words_before_amount", context.words_before_amount);
  // The same key may have been read above for the general window; here it is read whatever the
  // type of the window.
  section.Read("context_window_words_after", context.words_after);
}

void ReadClassifier(const Section& section, ContextClassifier& classifier) {
  classifier.applies_to_tags = section.Set("applies_to_tags");
  classifier.sensitive_before_patterns = compile_patterns(section.Texts("sensitive_before_patterns"));
  classifier.operational_before_patterns = compile_patterns(section.Texts("operational_before_patterns"));
  classifier.operational_after_patterns = compile_patterns(section.Texts("operational_after_patterns"));
}

DateClassifier ReadDateClassifier(const Section& section) {
  DateClassifier dates;
  ReadClassifier(section, dates);
  // A key that is missing leaves the field as DateClassifier set it.
  section.Read("dob_default_sensitive", dates.dob_default_sensitive);
  section.Read("default_sensitive", dates.default_sensitive);
  section.Read("dob_default_reason", dates.dob_default_reason);
  section.Read("default_reason", dates.default_reason);
  section.Text("default_confidence", "low");  // no pass uses it, but it must be a text
  return dates;
}

AmountClassifier ReadAmountClassifier(const Section& section) {
  AmountClassifier amounts;
  ReadClassifier(section, amounts);
  amounts.currency_compatible_tags = section.Set("currency_compatible_tags");
  return amounts;
}

}  // namespace

void ReadContextSection(const Section& document, PIIRules& rules) {
  const Section section = document.Required("context_aware");
  ContextAware& context = rules.context_aware;
  ReadWindows(section, context);
  context.day_name_pattern = CompileIfPresent(section, "day_name_pattern", CaseMode::kPlainIgnoring);
  context.bare_ordinal_pattern = CompileIfPresent(section, "bare_ordinal_pattern", CaseMode::kPlainIgnoring);
  // No pass uses it, but it must be a text.
  if (context.bare_ordinal_pattern) section.Text("bare_ordinal_check_after", "sensitive_before");
  // Without its section a classifier is still built, from an optional section that stands in for
  // it, so the passes needn't ask whether there is one.
  context.date_classifier = ReadDateClassifier(section.Optional("date_classifier"));
  context.amount_classifier = ReadAmountClassifier(section.Optional("amount_classifier"));
}

}  // namespace talvo::nn
