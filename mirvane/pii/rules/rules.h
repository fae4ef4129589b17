// The rules of a redaction model, as read from the document "postprocess_rules.json" in its file.
//
//   const PIIRules rules = LoadRules(text);
//
// Members are named after the document's keys and start as what a missing key means. An optional section that
// is missing or switched off has no value; a missing pattern matches nothing. Tags are looked up in upper
// case. What each rule does is told in pii/passes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "pii/rules/look_behind.h"
#include "text/pattern.h"

namespace talvo::nn {

using StringSet = std::unordered_set<std::string>;

// ---- Finding dates and numbers (finder_sections.cpp) -----------------------------------------------------

struct ReplaceRule {
  Pattern pattern;
  std::string replacement;
};

struct DateRules {
  bool kept_date_dob_sentinel_wrap = false;
  std::vector<RegexRule> find_entity_patterns;  // the last is built in
  std::vector<ReplaceRule> apply_extra_rules;
};

struct DigitCountRule {
  std::vector<std::int32_t> digit_counts;
  Pattern context_pattern;
  std::string tag;
};

struct DigitCountClassifier {
  Pattern digit_sequence_pattern;
  std::int32_t min_digits = 10;
  std::int32_t context_chars_before = 50;
  std::int32_t context_chars_after = 50;
  std::vector<DigitCountRule> rules;
};

struct StandaloneNumber {
  RegexRule rule;
  bool enabled = true;
  std::int32_t min_digits = 0;
  Pattern operational_context_before;
  std::vector<Pattern> operational_context_after;
};

struct ThreeDigitNumber {
  RegexRule pattern;
  std::int32_t context_chars_before = 40;
  std::int32_t context_chars_after = 20;
  Pattern operational_before_pattern;
  Pattern operational_after_pattern;
};

struct NumberRules {
  Pattern dollar_amount_pattern;
  std::optional<DigitCountClassifier> digit_count_classifier;
  std::vector<RegexRule> structured_patterns;
  StandaloneNumber standalone_number;
  std::optional<ThreeDigitNumber> three_digit_number;
};

// ---- Judging dates and amounts by the words around them (context_section.cpp) ----------------------------

// The reason of a date or an amount that stays in clear because nothing spoke against it.
inline constexpr std::string_view kDefaultNotSensitive = "default_not_sensitive";

struct ContextClassifier {
  StringSet applies_to_tags;
  std::vector<Pattern> sensitive_before_patterns;
  std::vector<Pattern> operational_before_patterns;
  std::vector<Pattern> operational_after_patterns;
  bool default_sensitive = false;
  std::string default_reason{kDefaultNotSensitive};
};

struct DateClassifier : ContextClassifier {
  bool dob_default_sensitive = true;
  std::string dob_default_reason = "model_tagged_dob";
};

struct AmountClassifier : ContextClassifier {
  StringSet currency_compatible_tags;
};

struct ContextAware {
  bool word_windows = true;  // or windows of bytes
  std::int32_t chars_before = 60;
  std::int32_t chars_after = 40;
  // A classifier's count of words that is negative stands for one of these two.
  std::int32_t general_words_before = 5;
  std::int32_t general_words_after = 5;
  std::int32_t words_before_date = 5;
  std::int32_t words_before_amount = 5;
  std::int32_t words_after = 5;
  std::optional<Pattern> day_name_pattern;
  std::optional<Pattern> bare_ordinal_pattern;
  DateClassifier date_classifier;
  AmountClassifier amount_classifier;
};

// ---- Correcting what was found (filter_sections.cpp) -----------------------------------------------------

struct PureNumberRescue {
  bool enabled = true;
  std::int32_t min_digits = 3;
  std::string rescue_reason{kDefaultNotSensitive};
  bool skip_if_dollar_prefix = true;
};

struct NameNumberCleanup {
  StringSet name_tags;
  std::int32_t min_digits_to_keep = 3;
  std::string reclassify_tag = "NUMBER";
};

// The last words before the start of an entity, or before its end.
struct WordWindow {
  std::int32_t words_before = 0;
  bool from_entity_end = false;
};

struct DobNumberReclassify {
  Pattern context_pattern;
  std::int32_t min_digits = 6;
  std::int32_t max_digits = 8;
  WordWindow window{.words_before = 6};
  std::string reclassify_to = "DOB";
};

struct EntityTypeCleanup {
  StringSet name_tags;
  std::int32_t pure_digit_name_to_number_min = 3;
  std::int32_t drop_pure_digit_name_below = 3;
  bool drop_name_no_alpha = true;
  bool drop_name_two_chars_or_less_alpha = true;
  bool drop_name_single_repeated_letter = true;
  bool drop_name_filler_match = true;
  std::int32_t drop_name_long_span_with_filler_min_words = 4;
  std::int32_t phonenumber_min_digits = 10;
  bool phonenumber_below_min_to_number = true;
  std::string phonenumber_below_min_reclassify_tag = "FINANCIAL";
  std::int32_t creditcard_min_digits = 15;
  std::int32_t creditcard_context_chars_before = 60;
  std::int32_t creditcard_context_chars_after = 10;
  bool creditcard_below_min_without_context_to_number = true;
  std::string creditcard_below_min_without_context_reclassify_tag = "CREDITCARDCVV";
  StringSet strip_trailing_period_tags;
  std::optional<DobNumberReclassify> dob_number_reclassify;
};

struct YearAbsorption {
  Pattern year_pattern;
  StringSet numeric_tags;
  StringSet date_tags;
};

// A rule that decides about entities by a pattern near them. One that is switched off has no tags.
struct ContextRule {
  Pattern context_pattern;
  StringSet applicable_tags;
  std::string reason;
};

struct ReferenceIdContext : ContextRule {
  std::int32_t chars_before = 40;  // counts unless the window has words
  WordWindow window;
};

struct SensitiveNumericContext : ContextRule {
  Pattern pure_number_pattern;
  WordWindow window{.words_before = 20, .from_entity_end = true};
};

struct CcNumberRescueContext : ContextRule {
  Pattern pure_number_pattern;
  std::int32_t chars_before = 60;
  std::int32_t chars_after = 10;
};

// Never off: a built-in rule takes the place of the document's.
struct VersionContext : ContextRule {
  std::int32_t chars_before = 60;
  bool dotted_numbers_only = false;
  std::optional<Pattern> strict_ipv4_pattern;
  StringSet ipv4_only_strict_check_tags;
};

struct EntityGuards {
  StringSet numeric_guard_tags;
  Pattern only_words_pattern;
  StringSet short_name_guard_tags;
  std::int32_t short_name_max_chars = 2;
  std::optional<StringSet> repeated_letter_tags;
};

// ---- Passwords and spelled words (credential_sections.cpp) -----------------------------------------------

struct PasswordLookback {
  Pattern trigger_pattern;
  Pattern pattern;
  StringSet no_join_words;  // in lower case
};

struct PasswordFallback {
  Pattern trigger_pattern;
  Pattern direct_pattern;
  std::string replacement_tag = "PASSWORD";
  StringSet state_words;  // in lower case
};

struct PasswordRepeatRedaction {
  std::string trigger_tag = "PASSWORD";
  std::int32_t window_words = 10;
  // A text, since each password adds its own first letters to it.
  std::string cred_shape_pattern = R"(\w*[@#_+*/-]\w+|[A-Za-z]{2,}\d{2,}|\d{2,}[A-Za-z]{2,}|\d{3,})";
  Pattern stem_pattern;
  std::string reclassify_to = "PASSWORD";
};

struct SpelledPii {
  Pattern p0_tagged_phonetic;  // "J as in [FIRSTNAME], O, H"
  Pattern p0_guard;            // "J as in ["
  StringSet person_tags;
  Pattern p1_phonetic_sequence;                // "B as in bravo, O as in oscar, B as in bravo"
  std::optional<RegexRule> p2_comma_letters;   // "B, O, B"
  std::optional<RegexRule> p3_spaced_letters;  // "B O B"
  RegexRule p4_single_phonetic;                // "B as in bravo"
};

// ---- Tidying the tags (output_sections.cpp) --------------------------------------------------------------

struct CleanupRules {
  std::vector<RegexRule> rules;
  Pattern adjacent_collapse;
  StringSet digital_id_tags;
};

struct CollapseRule {
  std::string winner;
  StringSet absorbs;
};

struct DirectionalRule {
  std::string winner;
  std::string must_precede;
};

struct TagCollapser {
  std::vector<CollapseRule> absorb_rules;
  std::vector<DirectionalRule> directional_rules;
  Pattern group_glue_pattern;
  StringSet categories;
};

// ---- The whole document ----------------------------------------------------------------------------------

struct PIIRules {
  DateRules date_rules;
  NumberRules number_rules;
  ContextAware context_aware;

  StringSet never_redact_tags;
  NameNumberCleanup name_number_cleanup;
  PureNumberRescue pure_number_rescue;
  Pattern compact_quantity_pattern;
  std::optional<EntityTypeCleanup> entity_type_cleanup;
  std::optional<Pattern> cc_context_pattern;
  std::optional<YearAbsorption> year_absorption;
  ReferenceIdContext reference_id_context;
  SensitiveNumericContext sensitive_numeric_context;
  CcNumberRescueContext cc_number_rescue_context;
  std::vector<Pattern> model_entity_prefix_strip;
  VersionContext version_context;
  std::optional<EntityGuards> entity_guards;

  std::optional<PasswordLookback> password_lookback;
  std::optional<ReplaceRule> credential_deglue;
  std::optional<PasswordFallback> password_fallback;
  std::optional<PasswordRepeatRedaction> password_repeat_redaction;
  SpelledPii spelled_pii;
  Pattern phonetic_span_expansion;

  std::unordered_map<std::string, std::string> category_of_tag;
  CleanupRules cleanup_rules;
  std::vector<RegexRule> email_rules;
  std::optional<Pattern> filler_words_pattern;
  std::optional<TagCollapser> tag_collapser;

  std::vector<std::string> pipeline_order;  // the names of the passes; none for the usual order
};

// Reads the document and logs one line about it. Throws when it is no JSON, lacks a required key, has a value
// of the wrong type or a pattern that doesn't compile. Only a fault in a section on passwords, or in
// "dob_number_reclassify", is forgiven: that section is off then, with a warning in the log.
PIIRules LoadRules(std::string_view json);

}  // namespace talvo::nn
