// See credentials.h.
#include "pii/passes/credentials.h"

#include <algorithm>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "pii/passes/tags.h"
#include "text/ascii.h"

namespace talvo::nn {
namespace {

// How many words after an announced password may repeat it.
constexpr std::int32_t kRepeatWords = 10;

// An expression for the letters that a password begins with, if it has such a stem.
std::optional<std::string> StemOf(std::string_view password, const Pattern& stem) {
  const std::optional<Pattern::Match> match = stem.Find(password);
  // Letters farther inside don't count: "1sunny" has no stem, and a later "sunny" is left alone.
  if (!match || match->Start() != 0) return std::nullopt;
  // Escaped, because the callers build it into a larger expression.
  return regex_escape(match->Text());
}

std::vector<Span> FindRepeats(const PasswordRepeatRedaction& rule, std::string_view text,
                              const PIIEntity& password) {
  const std::size_t end = SpanOf(password, text).end;
  // The window has to begin right at `end`, since the offsets of the matches are added to it
  // below.
  const std::string_view window = FirstWords(text.substr(end), rule.window_words);
  if (window.empty()) return {};
  // Two ways to match: the general look of a password, or a word that begins with this one's stem.
  // After "sunny1" the second finds "SUNNYday", which has no digit.
  std::string shape = rule.cred_shape_pattern;
  if (const auto stem = StemOf(TrimmedText(password, text), rule.stem_pattern))
    shape += R"(|\b)" + *stem + R"(\w*)";
  // The rest of a word belongs to it: the usual shape finds only the "sunny12" of "sunny12day".
  const Pattern repeat("(?:" + shape + R"()(?:\B\w+)?)", Pattern::Case::kIgnore);
  std::vector<Span> repeats;
  for (const Pattern::Match& match : repeat.FindAll(window))
    repeats.push_back({end + match.Start(), end + match.End()});
  return repeats;
}

// Returns the stems of the values that it replaced.
std::vector<std::string> RedactAnnouncedValues(const PasswordFallback& rule, std::string& text) {
  // Shorter beginnings would hit too many common words: "sunny1" gives "sunny", "sun1" gives no
  // stem.
  static const Pattern& stem_pattern = Pattern::Lasting("[A-Za-z]{4,}");
  std::vector<std::string> stems;
  std::string redacted;
  std::size_t copied = 0;
  for (const Pattern::Match& match : rule.direct_pattern.FindAll(text)) {
    const std::string value(match.Text(1));
    // `copied` may only move forward, or the span copied below would run backwards.
    if (value.empty() || match.Start(1) < copied) continue;
    // Tags and words about the password's state stay. As `copied` isn't moved for them, they are
    // carried over with the next stretch of text.
    if (value.starts_with('[') || rule.state_words.contains(to_lower(value))) continue;
    redacted += Span{copied, match.Start(1)}.In(text);
    redacted += Bracketed(rule.replacement_tag);
    copied = match.End(1);
    if (const auto stem = StemOf(value, stem_pattern)) stems.push_back(*stem);
  }
  text = redacted + text.substr(copied);
  return stems;
}

void RedactRepeatedStems(const std::vector<std::string>& stems, const std::string& tag, std::string& text) {
  // `stems` must not be empty: the group would then match nothing at all and the expression every
  // word.
  const Pattern repeat(fmt::format(R"(\b(?:{})\w*)", fmt::join(stems, "|")), Pattern::Case::kIgnore);
  std::vector<std::size_t> tag_ends;
  for (std::size_t at = text.find(tag); at != std::string::npos; at = text.find(tag, at + tag.size()))
    tag_ends.push_back(at + tag.size());
  // From the last tag to the first, since a replacement changes the length of the text behind it;
  // the ends still to come lie before it and hold.
  for (auto end = tag_ends.rbegin(); end != tag_ends.rend(); ++end) {
    const std::string window(FirstWords(std::string_view(text).substr(*end), kRepeatWords));
    // The stem "pass" would also find the name of the tag, and tear it.
    const auto redact = [&](const Pattern::Match& word) {
      return BytesBefore(window, word.Start(), 1) == "[" ? std::string(word.Text()) : tag;
    };
    text.replace(*end, window.size(), repeat.ReplaceEach(window, redact));
  }
}

}  // namespace

std::string apply_password_lookback(const PIIRules& rules, std::string text) {
  if (!rules.password_lookback || !rules.password_lookback->trigger_pattern.Find(text)) return text;
  const PasswordLookback& rule = *rules.password_lookback;
  return rule.pattern.ReplaceEach(text, [&](const Pattern::Match& pieces) {
    // "$&" puts the match back as it was, and "$1$2" drops what lay between the two pieces: "sun
    // 42" becomes "sun42".
    const bool stay_apart = BytesBefore(text, pieces.Start(), 1) == "[" ||
                            rule.no_join_words.contains(to_lower(std::string(pieces.Text(1))));
    return pieces.Format(stay_apart ? "$&" : "$1$2");
  });
}

std::string apply_credential_deglue(const PIIRules& rules, std::string text) {
  if (!rules.credential_deglue || text.empty()) return text;
  return rules.credential_deglue->pattern.Replace(text, rules.credential_deglue->replacement);
}

void apply_password_repeat_redaction(const PIIRules& rules, std::string_view text, Entities& entities) {
  if (!rules.password_repeat_redaction) return;
  const PasswordRepeatRedaction& rule = *rules.password_repeat_redaction;
  // `count` is taken before anything is added, so a repeat isn't searched for repeats of its own.
  // An index is used because push_back may move the elements.
  for (std::size_t i = 0, count = entities.size(); i < count; ++i) {
    if (!entities[i].redact_ || UpperTag(entities[i]) != rule.trigger_tag) continue;
    for (const Span& repeat : FindRepeats(rule, text, entities[i])) {
      // Only an entity with the very same span stops the addition; one that merely overlaps
      // doesn't. Additions go to the end, so the list may be out of order afterwards.
      const auto is_there = [&](const PIIEntity& entity) { return SpanOf(entity, text) == repeat; };
      if (std::ranges::none_of(entities, is_there))
        entities.push_back(RuleEntity(rule.reclassify_to, repeat));
    }
  }
}

std::string apply_password_fallback(const PIIRules& rules, std::string text) {
  static const Pattern& residue = Pattern::Lasting(R"(\[([A-Z_]+)\]([#._@\-/!]\w+(?:[#._@\-/!]\w+)*))");
  if (!rules.password_fallback || !rules.password_fallback->trigger_pattern.Find(text)) return text;
  const PasswordFallback& rule = *rules.password_fallback;
  const std::string tag = Bracketed(rule.replacement_tag);
  const std::vector<std::string> stems = RedactAnnouncedValues(rule, text);
  // Comes before the rest of the sentences is cut, so that the tags set here lose the text after
  // them too.
  if (!stems.empty()) RedactRepeatedStems(stems, tag, text);
  // Digits amid the password may be a tag already.
  const Pattern rest_of_sentence("(" + regex_escape(tag) + R"((?:\[NUMBER\])*)[^.!?\n\[]*)");
  // The cut runs to the end of the sentence or the next "[", so a later tag survives. Then
  // whatever is still glued to a tag by a sign goes: "[NAME]_7.b" becomes "[NAME]". This holds for
  // all tags in capitals, not only for passwords.
  return residue.Replace(rest_of_sentence.Replace(text, "$1"), "[$1]");
}

std::string apply_email(const PIIRules& rules, std::string text) {
  return ApplyRules(rules.email_rules, std::move(text));
}

}  // namespace talvo::nn
