// The sections that tidy a redacted text: rewriting rules, the categories of tags, and filler words.
#include "pii/rules/sections.h"

namespace talvo::nn {
namespace {

using enum CaseMode;

// A tag that is listed twice belongs to the category whose name sorts last.
std::unordered_map<std::string, std::string> ReadCategoryOfTag(const Section& section) {
  std::unordered_map<std::string, std::string> category_of_tag;
  for (const std::string& category : section.Keys())
    for (const std::string& tag : section.Texts(category.c_str())) category_of_tag[tag] = category;
  return category_of_tag;
}

CleanupRules ReadCleanupRules(const Section& section) {
  CleanupRules cleanup;
  cleanup.rules = ReadRegexRules(section.List("rules"), kPlain, "replacement");
  const Section adjacent = section.Required("adjacent_collapse");
  cleanup.adjacent_collapse = CompileStripped(adjacent.Text("pattern"), kPlain).pattern;
  cleanup.digital_id_tags = adjacent.Set("digital_id_tags");
  return cleanup;
}

// The document's pattern finds a filler within a text; ours tells whether a whole text is one.
Pattern ReadFillerWords(const Section& value) {
  std::string expression = value.AsText();
  ReplaceFirst(expression, "(?i)", "");
  if (expression.starts_with("\\b")) expression.erase(0, 2);
  if (expression.ends_with("\\b")) expression.resize(expression.size() - 2);
  return Compile("^" + expression + "$", kPlainIgnoring);
}

TagCollapser ReadTagCollapser(const Section& section) {
  TagCollapser collapser;
  for (const Section& rule : section.List("absorb_rules"))
    collapser.absorb_rules.push_back({rule.Text("winner"), rule.Set("absorbs")});
  for (const Section& rule : section.List("directional_rules"))
    collapser.directional_rules.push_back({rule.Text("winner"), rule.Text("must_precede")});
  collapser.group_glue_pattern = CompileStripped(section.Text("group_glue_pattern"), kPlain).pattern;
  return collapser;
}

}  // namespace

void ReadOutputSections(const Section& document, PIIRules& rules) {
  const Section categories = document.Optional("tag_categories");
  rules.category_of_tag = ReadCategoryOfTag(categories);
  rules.cleanup_rules = ReadCleanupRules(document.Required("cleanup_rules"));
  rules.email_rules =
      ReadRegexRules(document.Optional("email_rules").List("rules"), kMarkerRule, "replacement");
  rules.filler_words_pattern = ReadIfPresent(document, "filler_words_pattern", ReadFillerWords);
  rules.tag_collapser = ReadIfPresent(document, "tag_collapser", ReadTagCollapser);
  if (rules.tag_collapser)
    for (const std::string& category : categories.Keys()) rules.tag_collapser->categories.insert(category);
}

}  // namespace talvo::nn
