// The sections on passwords that are read out and on words that are spelled.
#include "pii/rules/sections.h"
#include "text/ascii.h"

namespace talvo::nn {
namespace {

using enum CaseMode;

// ---- Passwords -------------------------------------------------------------------------------------------

// The passes themselves keep off tags, so the pattern's own guard against them is removed.
Pattern CompileWithoutGuard(std::string expression, std::string_view guard) {
  ReplaceFirst(expression, guard, "");
  return Compile(expression, kMarkerRule);
}

StringSet ReadWords(const Section& section, const char* key) {
  return section.HasArray(key) ? section.Set(key, to_lower) : StringSet();
}

PasswordLookback ReadPasswordLookback(const Section& section) {
  return {Compile(section.Text("trigger_pattern"), kMarkerRule),
          CompileWithoutGuard(section.Text("pattern"), R"((?<!\[))"), ReadWords(section, "no_join_words")};
}

ReplaceRule ReadCredentialDeglue(const Section& section) {
  return {Compile(section.Text("pattern"), kMarkerRule), section.Text("replacement", "$1 ")};
}

PasswordFallback ReadPasswordFallback(const Section& section) {
  PasswordFallback fallback;
  fallback.trigger_pattern = Compile(section.Text("trigger_pattern"), kMarkerRule);
  fallback.direct_pattern = CompileWithoutGuard(section.Text("direct_pattern"), R"((?!\[))");
  section.Read("replacement_tag", fallback.replacement_tag);
  fallback.state_words = ReadWords(section, "state_words");
  return fallback;
}

PasswordRepeatRedaction ReadPasswordRepeatRedaction(const Section& section) {
  PasswordRepeatRedaction repeat;
  repeat.trigger_tag = to_upper(section.Text("trigger_tag", repeat.trigger_tag));
  section.Read("window_words", repeat.window_words);
  section.Read("cred_shape_pattern", repeat.cred_shape_pattern);
  // A shape that doesn't compile must fail here, and not later with every text that holds a password.
  Compile(repeat.cred_shape_pattern, kPlainIgnoring);
  repeat.stem_pattern = Compile(section.Text("stem_pattern", "[A-Za-z]{4,}"), kPlain);
  repeat.reclassify_to = to_upper(section.Text("reclassify_to", repeat.reclassify_to));
  return repeat;
}

// ---- Spelled words ---------------------------------------------------------------------------------------

// Three or more of "B as in bravo", perhaps after the word that they spell. The connector is the "as in".
Pattern PhoneticSequence(const std::string& connector) {
  const std::string unit = R"((?:[A-Za-z][.,]?\s+)" + connector + R"(\w{2,}))";
  return Compile(R"((?:[A-Z][a-z]{2,}[,.]?\s+)?)" + unit + R"((?:\s*[,.\s]+)" + unit + "){2,}",
                 kPlainIgnoring);
}

// The same where letters and words may be tags already, and where a letter or a tag may stand alone.
Pattern TaggedPhoneticSequence(const std::string& connector) {
  const std::string tag = R"(\[[A-Z_0-9]+\])";
  const std::string spelled = "(?:[A-Za-z]|" + tag + R"()[.,]?\s+)" + connector + R"((?:\w{2,}|)" + tag + ")";
  const std::string unit = "(?:" + spelled + R"(|(?:[A-Za-z][,.]?(?!\w)|)" + tag + "))";
  return Compile(unit + R"((?:\s*[,.\s]+)" + unit + R"(){2,}(?:\s*[,.\s]*)" + tag + ")*", kPlainIgnoring);
}

// These rules keep the kind of their look-behind but not its words, so one that lists words never applies.
RegexRule ReadSpelling(const Section& section, CaseMode mode) {
  RegexRule rule = CompileStripped(section.Text("pattern"), mode);
  rule.lb_words.clear();
  return rule;
}

std::optional<RegexRule> ReadLetters(const Section& section) {
  RegexRule rule = ReadSpelling(section, kPlain);
  if (!section.Flag("enabled", true)) return std::nullopt;
  return rule;
}

StringSet ReadPersonTags(const Section& section) {
  if (section.Has("person_tags")) return section.Set("person_tags");
  return {"FIRSTNAME", "LASTNAME", "MIDDLENAME", "USERNAME", "SPELLED_PII", "PREFIX",
          "GENDER",    "SEX",      "EYECOLOR",   "HEIGHT",   "PERSON_NAME"};
}

SpelledPii ReadSpelledPii(const Section& section) {
  const std::string connector = section.Text("connector");
  const Section patterns = section.Required("patterns");
  SpelledPii spelled;
  spelled.p1_phonetic_sequence = PhoneticSequence(connector);
  spelled.p2_comma_letters = ReadLetters(patterns.Required("P2_comma_letters"));
  spelled.p3_spaced_letters = ReadLetters(patterns.Required("P3_spaced_letters"));
  spelled.p4_single_phonetic = ReadSpelling(patterns.Required("P4_single_phonetic"), kMarkerRemoval);
  spelled.p0_tagged_phonetic = TaggedPhoneticSequence(connector);
  spelled.p0_guard = Compile(R"([A-Za-z][.,]?\s+(?:as\s+in\s+|as\s+|for\s+|like\s+)\[)", kPlainIgnoring);
  spelled.person_tags = ReadPersonTags(patterns.Optional("P0_tagged_phonetic"));
  return spelled;
}

Pattern ReadPhoneticSpanExpansion(const Section& section) {
  std::string expression = strip_lookbehinds(section.Text("pattern")).pattern;
  ReplaceFirst(expression, R"(\Z)", "$");
  return Compile(expression, kMarkerRemoval);
}

}  // namespace

void ReadCredentialSections(const Section& document, PIIRules& rules) {
  const Section input = document.Optional("input_normalization");
  rules.password_lookback = ReadGuarded(input, "password_lookback", ReadPasswordLookback);
  rules.credential_deglue = ReadGuarded(input, "credential_deglue", ReadCredentialDeglue);
  rules.password_fallback = ReadGuarded(document, "password_fallback", ReadPasswordFallback);
  rules.password_repeat_redaction =
      ReadGuardedIfEnabled(document, "password_repeat_redaction", ReadPasswordRepeatRedaction);
  rules.spelled_pii = ReadSpelledPii(document.Required("spelled_pii"));
  rules.phonetic_span_expansion =
      ReadIfPresent(document, "phonetic_span_expansion", ReadPhoneticSpanExpansion).value_or(Pattern());
}

}  // namespace talvo::nn
