// The sections that correct what was found: entities to drop, to rename, to keep in clear or to redact.
#include "pii/rules/sections.h"
#include "text/ascii.h"

namespace talvo::nn {
namespace {

using enum CaseMode;

// Fills the filtering part of PIIRules from the rules document. ReadFilterSections is the single
// way in and calls one reader per section, each of which returns a filled struct. The readers of
// the four context rules share ReadContextRule, which tells them whether the document gave a
// pattern, and ReadWordWindow fills the word windows that some structs carry. The order matters in
// one place: name_number_cleanup is read before entity_type_cleanup, which borrows its name tags.
// Some absent sections leave an unset value, while others still go through their reader and end
// with its usual values.
constexpr const char* kVersionReason = "software version / non-PII dotted number";

// ---- Entities of the wrong type --------------------------------------------------------------------------

void ReadWordWindow(const Section& section, WordWindow& window) {
  section.Read("context_window_words_before", window.words_before);
  // The fallback is worked out from the window as it came in, so a document without
  // "context_anchor" keeps the anchor that the owning struct starts with. The comparison is exact:
  // a given text other than "entity_end" means the start of the entity.
  const std::string usual = window.from_entity_end ? "entity_end" : "entity_start";
  window.from_entity_end = section.Text("context_anchor", usual) == "entity_end";
}

NameNumberCleanup ReadNameNumberCleanup(const Section& section) {
  NameNumberCleanup cleanup;
  cleanup.name_tags = section.Set("name_tags");
  section.Read("min_digits_to_keep", cleanup.min_digits_to_keep);
  section.Read("reclassify_tag", cleanup.reclassify_tag);
  return cleanup;
}

DobNumberReclassify ReadDobNumberReclassify(const Section& section) {
  DobNumberReclassify dob;
  dob.context_pattern = Compile(section.Text("context_pattern"), kMarkerRule);
  section.Read("min_digits", dob.min_digits);
  section.Read("max_digits", dob.max_digits);
  ReadWordWindow(section, dob.window);
  section.Read("reclassify_to", dob.reclassify_to);
  return dob;
}

void ReadCardChecks(const Section& section, EntityTypeCleanup& cleanup) {
  section.Read("creditcard_min_digits", cleanup.creditcard_min_digits);
  const char* const key = "creditcard_below_min_context_window_chars";
  // The two sizes are taken as a pair, before and then after. [40, 20] sets 40 characters before
  // and 20 after, while a list of one or three numbers changes neither.
  if (const std::vector<Section> window = section.List(key); section.HasArray(key) && window.size() == 2) {
    cleanup.creditcard_context_chars_before = window[0].AsInteger();
    cleanup.creditcard_context_chars_after = window[1].AsInteger();
  }
  section.Read("creditcard_below_min_without_context_to_number",
               cleanup.creditcard_below_min_without_context_to_number);
  section.Read("creditcard_below_min_without_context_reclassify_tag",
               cleanup.creditcard_below_min_without_context_reclassify_tag);
}

EntityTypeCleanup ReadEntityTypeCleanup(const Section& section, const StringSet& usual_name_tags) {
  EntityTypeCleanup cleanup;
  // The choice hangs on the key and not on what it holds, so a list given here replaces the usual
  // tags and isn't added to them.
  cleanup.name_tags = section.Has("name_tags") ? section.Set("name_tags", to_upper) : usual_name_tags;
  section.Read("pure_digit_name_to_number_min", cleanup.pure_digit_name_to_number_min);
  section.Read("drop_pure_digit_name_below", cleanup.drop_pure_digit_name_below);
  section.Read("drop_name_no_alpha", cleanup.drop_name_no_alpha);
  section.Read("drop_name_two_chars_or_less_alpha", cleanup.drop_name_two_chars_or_less_alpha);
  section.Read("drop_name_single_repeated_letter", cleanup.drop_name_single_repeated_letter);
  section.Read("drop_name_filler_match", cleanup.drop_name_filler_match);
  section.Read("drop_name_long_span_with_filler_min_words",
               cleanup.drop_name_long_span_with_filler_min_words);
  section.Read("phonenumber_min_digits", cleanup.phonenumber_min_digits);
  section.Read("phonenumber_below_min_to_number", cleanup.phonenumber_below_min_to_number);
  section.Read("phonenumber_below_min_reclassify_tag", cleanup.phonenumber_below_min_reclassify_tag);
  ReadCardChecks(section, cleanup);
  cleanup.strip_trailing_period_tags = section.Set("strip_trailing_period_tags", to_upper);
  cleanup.dob_number_reclassify =
      ReadGuardedIfEnabled(section, "dob_number_reclassify", ReadDobNumberReclassify);
  return cleanup;
}

YearAbsorption ReadYearAbsorption(const Section& section) {
  // The usual pattern spans the whole text and takes the years 1900 to 2099: "1987" and "2024"
  // fit, "1899", "2100" and "20245" don't.
  return {Compile(section.Text("year_pattern", R"(^(?:19|20)\d{2}$)"), kPlain),
          section.Set("numeric_tags", to_upper), section.Set("date_tags", to_upper)};
}

// Documents give the tags of a guard as a list, as an object of its own, or both.
EntityGuards ReadEntityGuards(const Section& section) {
  EntityGuards guards;
  guards.numeric_guard_tags = section.Set("numeric_guard_tags", to_upper);
  // The usual pattern wants letters and blanks from end to end: "John Smith" fits, "O'Neil" and
  // "Anna2" don't.
  guards.only_words_pattern = Compile(section.Text("only_words_pattern", R"(^[A-Za-z\s]+$)"), kPlain);
  guards.short_name_guard_tags = section.Set("short_name_guard_tags", to_upper);
  section.Read("short_name_max_chars", guards.short_name_max_chars);

  const Section short_name = section.Optional("short_name_guard");
  // The tags of the object join those of the list, and a tag named in both counts once: ["NAME"]
  // with an object's ["NAME", "CITY"] gives NAME and CITY.
  guards.short_name_guard_tags.merge(short_name.Set("tags", to_upper));
  // Read after the section's own "short_name_max_chars", so the object's number wins where a
  // document gives both.
  short_name.Read("max_chars", guards.short_name_max_chars);
  // This must stay below the merge above, because a guard without tags of its own takes over the
  // short-name tags from both places. Without the key repeated_letter_tags stays unset, which is
  // how LogSummary tells that the guard is off.
  if (section.Has("repeated_letter_name_guard")) {
    const Section repeated = section.Required("repeated_letter_name_guard");
    guards.repeated_letter_tags =
        repeated.Has("tags") ? repeated.Set("tags", to_upper) : guards.short_name_guard_tags;
  }
  const Section numeric = section.Optional("numeric_guard");
  guards.numeric_guard_tags.merge(numeric.Set("tags", to_upper));
  // The object's pattern wins over the section's, and value_or keeps the earlier one, given or
  // usual, when the object has none.
  guards.only_words_pattern =
      CompileIfPresent(numeric, "only_words_pattern", kPlain).value_or(guards.only_words_pattern);
  return guards;
}

std::vector<Pattern> ReadPrefixStrip(const Section& section) {
  std::vector<Pattern> patterns;
  // The section counts as enabled unless it says otherwise. Switched off, or without an array of
  // patterns, it gives an empty list, so there is nothing to strip.
  if (!section.Flag("enabled", true) || !section.HasArray("patterns")) return patterns;
  for (const Section& element : section.List("patterns")) {
    const std::string expression = element.Text("pattern", "");
    // An empty expression would match at every place in a text, so an element without a pattern is
    // passed over and the others still count.
    if (!expression.empty()) patterns.push_back(Compile(expression, kMarkerRemoval));
  }
  return patterns;
}

// ---- Numbers that their surroundings decide about --------------------------------------------------------

PureNumberRescue ReadPureNumberRescue(const Section& section) {
  PureNumberRescue rescue;
  section.Read("enabled", rescue.enabled);
  section.Read("min_digits", rescue.min_digits);
  section.Read("rescue_reason", rescue.rescue_reason);
  section.Read("skip_if_dollar_prefix", rescue.skip_if_dollar_prefix);
  return rescue;
}

Pattern ReadCompactQuantity(const Section& document) {
  // One key is read, never both: with "compact_quantity_pattern" present the duration key isn't
  // looked at, even if the first one holds an empty text.
  std::string expression = document.Text(
      document.Has("compact_quantity_pattern") ? "compact_quantity_pattern" : "compact_duration_pattern", "");
  if (expression.empty()) return {};
  // Takes out this exact spelling of the inline flags, as the mode is handed to Compile instead.
  // Another form, such as "(?i)", stays in the expression.
  ReplaceFirst(expression, "(?is)", "");
  return Compile(expression, kMarkerRemoval);
}

// False when the section has no pattern. The rule is off then, and its other keys don't count.
bool ReadContextRule(const Section& section, const char* usual_reason, ContextRule& rule) {
  const std::string expression = section.Text("context_pattern", "");
  // Returns before it touches the rule, so applicable_tags stays as the caller made it.
  // ReadVersionContext and LogSummary go by those tags: an empty set means that no rule was read.
  if (expression.empty()) return false;
  rule.context_pattern = Compile(expression, kMarkerRemoval);
  rule.applicable_tags = section.Set("applicable_tags", to_upper);
  rule.reason = section.Text("reason", usual_reason);
  return true;
}

Pattern ReadPureNumberPattern(const Section& section) {
  // The usual pattern takes digits alone, from end to end: "4821" fits, "48-21" and "48 21" don't.
  return Compile(section.Text("pure_number_pattern", R"(^\d+$)"), kPlain);
}

ReferenceIdContext ReadReferenceIdContext(const Section& section) {
  ReferenceIdContext rule;
  if (!ReadContextRule(section, "reference/ticket number context", rule)) return rule;
  section.Read("chars_before", rule.chars_before);
  ReadWordWindow(section, rule.window);
  return rule;
}

SensitiveNumericContext ReadSensitiveNumericContext(const Section& section) {
  SensitiveNumericContext rule;
  if (!ReadContextRule(section, "sensitive keyword context (cvv/otp/pin/passcode)", rule)) return rule;
  rule.pure_number_pattern = ReadPureNumberPattern(section);
  ReadWordWindow(section, rule.window);
  // No pass uses it, but it must be a number.
  if (section.Has("chars_before")) section.Required("chars_before").AsInteger();
  return rule;
}

CcNumberRescueContext ReadCcNumberRescueContext(const Section& section) {
  CcNumberRescueContext rule;
  // Asked before ReadContextRule, so a rule that is switched off comes back without tags even if
  // the section lists some.
  if (!section.Flag("enabled", true)) {
    section.Text("context_pattern", "");  // must be a text all the same
    return rule;
  }
  if (!ReadContextRule(section, "card/account identifier context (NUMBER fallback)", rule)) return rule;
  // Has to follow ReadContextRule, which assigns the tags and would overwrite the fallback. It is
  // for a missing key; a list that is given but empty stays empty.
  if (!section.Has("applicable_tags")) rule.applicable_tags = {"NUMBER"};
  rule.pure_number_pattern = ReadPureNumberPattern(section);
  section.Read("chars_before", rule.chars_before);
  section.Read("chars_after", rule.chars_after);
  return rule;
}

VersionContext BuiltInVersionContext(const StringSet& strict_check_tags) {
  VersionContext rule;
  // The word boundaries keep longer words out: "ver 3.2" has a match, "server 3.2" and "updated"
  // don't.
  rule.context_pattern = Compile(
      R"(\b(?:version|ver|release|build|firmware|software|app|update|patch|hotfix)\b)", kPlainIgnoring);
  rule.applicable_tags = {"IPV4",      "IP",           "IPV6",   "DIGITAL_ID", "USERAGENT",    "URL",
                          "ID_NUMBER", "MASKEDNUMBER", "NUMBER", "FINANCIAL",  "ACCOUNTNUMBER"};
  rule.reason = kVersionReason;
  // Near "update" and "app" there are also card and account numbers.
  rule.dotted_numbers_only = true;
  rule.strict_ipv4_pattern =
      Compile(R"(^(?:(?:25[0-5]|2[0-4]\d|[01]?\d\d?)\.){3}(?:25[0-5]|2[0-4]\d|[01]?\d\d?)$)", kPlain);
  rule.ipv4_only_strict_check_tags = strict_check_tags;
  // Makes sure of IPV4 whatever the caller hands in. The set may be empty, as it is when the
  // document has no context pattern, and a tag that is there already isn't doubled.
  rule.ipv4_only_strict_check_tags.insert("IPV4");
  return rule;
}

VersionContext ReadVersionContext(const Section& section) {
  VersionContext rule;
  if (ReadContextRule(section, kVersionReason, rule)) {
    section.Read("chars_before", rule.chars_before);
    rule.strict_ipv4_pattern = CompileIfPresent(section, "strict_ipv4_pattern", kPlain);
    const char* const key = "ipv4_only_strict_check_tags";
    // A list in the document replaces the usual IPV4 here and isn't joined with it.
    rule.ipv4_only_strict_check_tags = section.Has(key) ? section.Set(key, to_upper) : StringSet{"IPV4"};
  }
  // The tags decide, not the result of ReadContextRule, so a section with a pattern but no tags
  // gets the built-in rule too. Its pattern, reason and chars_before are then lost, and just the
  // strict-check tags carry over: ["IP"] becomes IP and IPV4. Either way the returned rule has at
  // least one applicable tag.
  return rule.applicable_tags.empty() ? BuiltInVersionContext(rule.ipv4_only_strict_check_tags) : rule;
}

}  // namespace

void ReadFilterSections(const Section& document, PIIRules& rules) {
  rules.never_redact_tags = document.Set("never_redact_tags");
  rules.name_number_cleanup = ReadNameNumberCleanup(document.Optional("name_number_cleanup"));
  rules.pure_number_rescue = ReadPureNumberRescue(document.Optional("pure_number_rescue"));
  rules.compact_quantity_pattern = ReadCompactQuantity(document);
  // Spelled out by hand because this reader needs a second argument, the name tags set a few lines
  // above. Moving it ahead of name_number_cleanup would hand it a set that hasn't been read yet.
  if (document.Has("entity_type_cleanup")) {
    rules.entity_type_cleanup =
        ReadEntityTypeCleanup(document.Required("entity_type_cleanup"), rules.name_number_cleanup.name_tags);
  }
  rules.cc_context_pattern = CompileIfPresent(document, "cc_context_pattern", kMarkerRemoval);
  rules.year_absorption = ReadIfPresent(document, "year_absorption", ReadYearAbsorption);
  rules.reference_id_context = ReadReferenceIdContext(document.Optional("reference_id_context"));
  rules.sensitive_numeric_context =
      ReadSensitiveNumericContext(document.Optional("sensitive_numeric_context"));
  rules.cc_number_rescue_context = ReadCcNumberRescueContext(document.Optional("cc_number_rescue_context"));
  rules.model_entity_prefix_strip = ReadPrefixStrip(document.Optional("model_entity_prefix_strip"));
  // Called even when the section is absent, since that is what brings in the built-in rule.
  // ReadIfPresent would leave such documents without a version check.
  rules.version_context = ReadVersionContext(document.Optional("version_context"));
  rules.entity_guards = ReadIfPresent(document, "entity_guards", ReadEntityGuards);
}

}  // namespace talvo::nn
