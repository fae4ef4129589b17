// A rules document as a vendor writes it, with every section in use. call_lines_test.cpp tells what it does.
#pragma once

namespace talvo::nn {

// Holds a complete JSON document as one string, which the call tests give to PIIPostProcessor
// whole or with a section taken out. In a raw string backslashes stay as typed, so "\\d" reaches
// the JSON parser with two and the pattern with one. The "~" in the delimiters is needed because
// many patterns end in a bracket and a quote, which would close a plain raw string. Numbers that
// belong together must be changed together: digit_sequence_pattern takes one digit and 8 to 15
// more, so 9 to 16, which fits min_digits and the longest digit_counts.
inline constexpr const char* kCallCentreRules = R"~({
  "never_redact_tags": ["PREFIX", "GENDER", "JOBTITLE", "CURRENCY"],
  "tag_categories": {
    "NAME": ["FIRSTNAME", "MIDDLENAME", "LASTNAME", "SPELLED_PII"], "PHONE": ["PHONENUMBER"],
    "ADDRESS": ["BUILDINGNUMBER", "STREET", "CITY", "ZIPCODE"], "DATE": ["DOB"],
    "CARD": ["CREDITCARDNUMBER"], "CODE": ["CREDITCARDCVV", "PIN"],
    "ACCOUNT": ["ACCOUNTNUMBER", "IBAN", "FINANCIAL"], "EMAIL": [], "NUMBER": []},
  "cleanup_rules": {
    "rules": [{"pattern": "(\\[ZIPCODE\\])-\\[NUMBER\\]", "replacement": "$1"}],
    "adjacent_collapse": {
      "pattern": "\\[[A-Z_]+\\](?:[._-]\\[[A-Z_]+\\])+", "digital_id_tags": ["EMAIL", "USERNAME"]}},
  "email_rules": {
    "rules": [
      {"pattern": "(?i)(?<!\\w)[\\w.+-]+@[\\w-]+(?:\\.[\\w-]+)+", "replacement": "[EMAIL]"},
      {"pattern": "(?i)(?:\\[[A-Z_]+\\]|[\\w.]+) at \\w+ dot (?:com|net|org)\\b", "replacement": "[EMAIL]"}]},
  "date_rules": {
    "kept_date_dob_sentinel_wrap": true,
    "find_entity_patterns": [
      {"pattern": "(?i)(?<!\\[)\\b(?:january|march|april|may|june|july) \\d{1,2}(?:th)?(?:, (?:19|20)\\d{2})?\\b",
       "tag": "DATE"},
      {"pattern": "(?<!\\w)\\d{1,2}/\\d{1,2}/(?:19|20)?\\d{2}\\b", "tag": "DATE"}],
    "apply_extra_rules": [{"pattern": "(?i)(\\[DATE\\]) at \\d{1,2} [ap]m\\b", "replacement": "$1"}]},
  "input_normalization": {
    "password_lookback": {
      "trigger_pattern": "(?i)\\bpassword\\b", "pattern": "(?<!\\[)\\b([A-Za-z]+) (\\d{2,})\\b",
      "no_join_words": ["is", "was", "to", "number", "card", "account", "version"]},
    "credential_deglue": {"pattern": "(?i)\\b(\\w+\\d)(?=(?:and|but)\\b)"}},
  "password_fallback": {
    "trigger_pattern": "(?i)\\bpassword\\b",
    "direct_pattern": "(?i)\\bpassword (?:is|was) (?!\\[)([\\w@#_-]+)",
    "state_words": ["wrong", "expired", "not", "locked", "on", "in", "the", "still"]},
  "password_repeat_redaction": {"window_words": 8},
  "number_rules": {
    "dollar_amount_pattern": "\\d+(?:,\\d{3})*(?:\\.\\d{2})?",
    "digit_count_classifier": {
      "digit_sequence_pattern": "(?<!\\w)\\d(?:[ -]?\\d){8,15}(?!\\w)", "min_digits": 9,
      "rules": [
        {"digit_counts": [15, 16], "context_pattern": "\\b(?:card|amex)\\b", "tag": "CREDITCARDNUMBER"},
        {"digit_counts": [10, 11], "context_pattern": "\\b(?:phone|call|reach)\\b", "tag": "PHONENUMBER"},
        {"digit_counts": [9, 10, 11, 12], "context_pattern": "\\baccount\\b", "tag": "ACCOUNTNUMBER"}]},
    "structured_patterns": [
      {"pattern": "(?<!\\w)[A-Z]{2}\\d{2}(?: ?[A-Z0-9]{4}){3,7}(?: ?[A-Z0-9]{1,3})?\\b", "tag": "IBAN"},
      {"pattern": "(?<!\\w)\\d{3}-\\d{2}-\\d{4}\\b", "tag": "SSN"},
      {"pattern": "(?<!\\w)(?:\\(\\d{3}\\) |\\d{3}[-. ])\\d{3}[-. ]\\d{4}\\b", "tag": "PHONENUMBER"},
      {"pattern": "(?<!\\w)(?:\\d{4}[ -]){3}\\d{4}\\b", "tag": "CREDITCARDNUMBER"},
      {"pattern": "(?<!\\w)\\d(?:[ ,]+\\d){3,}\\b", "tag": "NUMBER"}],
    "standalone_number": {
      "pattern": "(?<!\\w)\\d{4,}\\b", "operational_context_before": ["ticket", "order", "extension"],
      "operational_context_after": ["(?:miles|dollars|points)\\b"]},
    "three_digit_number": {
      "pattern": "(?<!\\d)\\d{3}\\b",
      "operational_before_pattern": "(?:error|extension|room|flight|\\$)\\s*$",
      "operational_after_pattern": "^\\s*(?:minutes|people|miles|dollars|points|[.,]\\d)"}},
  "context_aware": {
    "context_window_type": "word", "context_window_words_before": 4, "context_window_words_after": 3,
    "day_name_pattern": "(?:mon|tues|wednes|thurs|fri|satur|sun)day",
    "bare_ordinal_pattern": "(?:the )?\\d{1,2}(?:st|nd|rd|th)",
    "date_classifier": {
      "applies_to_tags": ["DATE", "DOB"], "sensitive_before_patterns": ["\\bborn\\b", "\\bbirth"],
      "operational_before_patterns": ["\\bdue\\b", "\\bdeliver"],
      "operational_after_patterns": ["\\bappointment\\b"]},
    "amount_classifier": {
      "applies_to_tags": ["AMOUNT"], "currency_compatible_tags": ["CURRENCY"],
      "sensitive_before_patterns": ["\\bsalary\\b", "\\bbalance\\b"],
      "operational_before_patterns": ["\\bfee\\b", "\\bpoints\\b"],
      "operational_after_patterns": ["\\bper month\\b"]}},
  "spelled_pii": {
    "connector": "(?:as\\s+in|for|like)\\s+",
    "patterns": {
      "P0_tagged_phonetic": {"person_tags": ["FIRSTNAME", "LASTNAME", "SPELLED_PII", "CITY"]},
      "P2_comma_letters": {"pattern": "(?<!\\w)((?:[A-Za-z]\\s*,\\s*){2,}[A-Za-z])\\b"},
      "P3_spaced_letters": {"pattern": "(?<!\\w)((?:[A-Z]\\s+){2,}[A-Z])\\b"},
      "P4_single_phonetic": {"pattern": "(?i)(?<!\\w)([a-z])[,.]? as in (\\w+)"}}},
  "name_number_cleanup": {"name_tags": ["FIRSTNAME", "MIDDLENAME", "LASTNAME"]},
  "pure_number_rescue": {"min_digits": 5}, "compact_quantity_pattern": "(?i)\\d{1,3}\\s?(?:gb|mb|kg|min)",
  "entity_type_cleanup": {
    "drop_name_two_chars_or_less_alpha": false, "drop_name_single_repeated_letter": false,
    "strip_trailing_period_tags": ["LASTNAME", "STREET"],
    "dob_number_reclassify": {"context_pattern": "(?i)\\b(?:born|birth)\\b"}},
  "cc_context_pattern": "\\bcard\\b",
  "year_absorption": {"numeric_tags": ["NUMBER"], "date_tags": ["DATE", "DOB"]},
  "reference_id_context": {
    "context_pattern": "\\b(?:ticket|order|confirmation)(?: number)?(?: is)?\\s*$",
    "applicable_tags": ["NUMBER", "ID_NUMBER"]},
  "sensitive_numeric_context": {
    "context_pattern": "\\b(?:pin|cvv|passcode)\\b", "applicable_tags": ["AMOUNT"],
    "context_window_words_before": 4},
  "cc_number_rescue_context": {
    "context_pattern": "\\bcard\\b", "applicable_tags": ["AMOUNT"], "chars_before": 40},
  "model_entity_prefix_strip": {"patterns": [{"pattern": "(?:my name is|this is|i'm)\\s+"}]},
  "version_context": {
    "context_pattern": "\\b(?:version|build) \\S+$", "applicable_tags": ["IPV4", "NUMBER"],
    "strict_ipv4_pattern": "(?:(?:25[0-5]|2[0-4]\\d|1?\\d?\\d)(?:\\.|$)){4}"},
  "filler_words_pattern": "(?i)\\b(?:um|okay|you know)\\b",
  "phonetic_span_expansion": {"pattern": "(?i)\\b([a-z]) (?:as in|for) \\w+[,.]? \\Z"},
  "tag_collapser": {
    "absorb_rules": [{"winner": "EMAIL", "absorbs": ["NAME"]}],
    "directional_rules": [{"winner": "PHONE", "must_precede": "NUMBER"}],
    "group_glue_pattern": "\\[[A-Z_]+\\](?:[, ]+\\[[A-Z_]+\\])+"},
  "entity_guards": {
    "numeric_guard_tags": ["NUMBER"],
    "short_name_guard": {"tags": ["FIRSTNAME", "LASTNAME"], "max_chars": 1},
    "repeated_letter_name_guard": true},
  "pipeline_order": [
    "entity_type_cleanup", "year_absorption", "context_aware_classify", "pure_number_rescue",
    "sensitive_numeric_context_booster", "never_redact_filter", "reference_id_filter",
    "version_context_filter", "compact_quantity_filter", "entity_guards", "phonetic_span_expansion",
    "password_repeat_redaction", "redact_with_kept_date_sentinel", "cleanup", "email_catchall",
    "spelled_pii", "password_fallback", "date_apply", "strip_kept_date_sentinel", "tag_normalize"]})~";

}  // namespace talvo::nn
