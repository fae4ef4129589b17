// See tag_cleanup.h.
#include "pii/passes/tag_cleanup.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "pii/passes/tags.h"
#include "text/ascii.h"

namespace talvo::nn {
namespace {

// Only tags without digits are collapsed, or given up for a filler.
const Pattern& PlainTagPattern() {
  // Used with MatchWhole this accepts "[NAME]" but neither "[X2]" nor a tag with something
  // attached.
  static const Pattern& tag = Pattern::Lasting(R"(\[([A-Z_]+)\])");
  return tag;
}

std::string collapse_adjacent(const CleanupRules& rules, std::string_view text) {
  return rules.adjacent_collapse.ReplaceEach(text, [&rules](const Pattern::Match& run) {
    // The first such tag in the order of the text wins, not the first in the rules. A run without
    // one stays as it is.
    for (const std::string& name : TagNames(run.Text()))
      if (rules.digital_id_tags.contains(name)) return Bracketed(name);
    return std::string(run.Text());
  });
}

// Equal categories with only white space, punctuation and digits between them are one. ")-@" is a range.
std::string CollapseRuns(const TagCollapser& rules, std::string text) {
  for (const std::string& category : rules.categories) {
    const std::string tag = Bracketed(category);
    // Both searches give npos when the tag is absent, so this skips none as well as one.
    if (text.find(tag) == text.rfind(tag)) continue;  // no run; that spares compiling its pattern
    // At least one character must stand between the tags. In "[NAME], [NAME] 55 [NAME] and [NAME]"
    // the first three become one, and the letters of "and" end the run.
    const Pattern run("(" + regex_escape(tag) + R"()(?:[\s,.()-@]+\1)+)");
    text = run.Replace(text, "$1");
  }
  return text;
}

// The category that stands for a group of these, if there is one.
std::optional<std::string> WinnerOf(const TagCollapser& rules, const std::vector<std::string>& names) {
  // The place is that of the first occurrence, or the end for a name that is absent.
  const auto place = [&names](const std::string& name) { return std::ranges::find(names, name); };
  const auto holds = [&](const std::string& name) { return place(name) != names.end(); };
  const auto is_category = [&rules](const std::string& name) { return rules.categories.contains(name); };
  // One tag that is no category leaves the whole group alone. Empty lists must go here, since
  // all_of accepts them and names[0] is read below.
  if (names.empty() || !std::ranges::all_of(names, is_category)) return std::nullopt;
  // One absorbed name is enough, and the rest of the group vanishes with it: NAME, ADDRESS, EMAIL
  // gives EMAIL if that absorbs NAME. Earlier rules win, and all of these go before the
  // directional ones.
  for (const CollapseRule& rule : rules.absorb_rules)
    if (holds(rule.winner) && std::ranges::any_of(rule.absorbs, holds)) return rule.winner;
  // An absent must_precede has the end as its place, which is never before the winner, so the rule
  // doesn't apply.
  for (const DirectionalRule& rule : rules.directional_rules)
    if (holds(rule.winner) && place(rule.must_precede) < place(rule.winner)) return rule.winner;
  if (std::ranges::count(names, names[0]) == std::ssize(names)) return names[0];
  return std::nullopt;
}

std::string collapse_tags(const TagCollapser& rules, std::string text) {
  // Runs go first, so that the group pattern meets one tag in place of several.
  text = CollapseRuns(rules, std::move(text));
  return rules.group_glue_pattern.ReplaceEach(text, [&rules](const Pattern::Match& group) {
    const std::optional<std::string> winner = WinnerOf(rules, TagNames(group.Text(), PlainTagPattern()));
    return winner ? Bracketed(*winner) : std::string(group.Text());
  });
}

}  // namespace

std::string apply_cleanup(const PIIRules& rules, std::string text) {
  // The rules come first because they can create the runs: "[USER] dot [URL]" may turn into
  // "[USER].[URL]", which then collapses.
  return collapse_adjacent(rules.cleanup_rules, ApplyRules(rules.cleanup_rules.rules, std::move(text)));
}

std::string normalize_tags(const PIIRules& rules, std::string_view text) {
  // White space or nothing may stand between repeats. A comma keeps them apart, and names with
  // digits never match.
  static const Pattern& repeated = Pattern::Lasting(R"((\[[A-Z_]+\])(\s*\1)+)");
  const std::string categories = TagPattern().ReplaceEach(text, [&rules](const Pattern::Match& tag) {
    const auto category = rules.category_of_tag.find(std::string(tag.Text(1)));
    return category == rules.category_of_tag.end() ? std::string(tag.Text()) : Bracketed(category->second);
  });
  // Only after the renaming are [FIRSTNAME] and [LASTNAME] equal, so repeats are looked for last.
  return repeated.Replace(categories, "$1");
}

std::string apply_tag_collapse(const PIIRules& rules, std::string text) {
  if (!rules.tag_collapser) return text;
  return collapse_tags(*rules.tag_collapser, std::move(text));
}

std::string restore_fillers(const PIIRules& rules, std::string_view input, std::string redacted) {
  if (!rules.filler_words_pattern) return redacted;
  const std::vector<std::string> spoken = split_with_separators(input);
  const std::vector<std::string> written = split_with_separators(redacted);
  // Pieces are paired by index alone. One tag for two words shifts all that follow, so nothing is
  // restored then.
  if (spoken.size() != written.size()) return redacted;
  std::string restored;
  for (std::size_t i = 0; i < spoken.size(); ++i) {
    // The spoken piece must be a filler as a whole: "Uma" keeps its tag though it begins with
    // "um".
    const bool is_filler =
        PlainTagPattern().MatchWhole(written[i]) && rules.filler_words_pattern->MatchWhole(trim(spoken[i]));
    restored += is_filler ? spoken[i] : written[i];
  }
  return restored;
}

}  // namespace talvo::nn
