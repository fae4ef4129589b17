// PCRE2 held to the ECMAScript grammar.
#include "text/pattern.h"

// Has to stand before pcre2.h, which uses it to map names such as pcre2_compile to their 8-bit
// versions.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <fmt/format.h>
#include <pcre2.h>

#include <charconv>
#include <chrono>
#include <new>
#include <system_error>

#include "text/ascii.h"

namespace talvo::nn {
namespace {

using Clock = std::chrono::steady_clock;

// Expressions in use need a few steps for each byte.
constexpr std::uint32_t kMaxSteps = 100'000;
// PCRE2 counts this limit in KiB, so it comes to 64 MiB.
constexpr std::uint32_t kMaxHeapKiB = 64 * 1024;
// PCRE2 counts the steps anew for each place where a match could begin: "\\s+$" takes 45 s on 100 KB of
// blanks and never reaches the limit.
constexpr std::chrono::seconds kMaxTime{1};

// Stands in front of every expression and makes PCRE2 call CheckTime at each of these places.
constexpr std::string_view kCallout = "(?C)";

// 0 lets the match go on, and a negative value ends it with that code. Time running out therefore
// looks to Run like the step limit and throws in the same way.
int CheckTime(pcre2_callout_block*, void* end) {
  return Clock::now() > *static_cast<const Clock::time_point*>(end) ? PCRE2_ERROR_MATCHLIMIT : 0;
}

template <auto kFree>
struct Free {
  void operator()(auto* pointer) const { kFree(pointer); }
};

// Takes over what a PCRE2 create function returned; null from one of these means that memory ran
// out.
template <auto kFree, typename T>
std::unique_ptr<T, Free<kFree>> Own(T* made) {
  if (!made) throw std::bad_alloc();
  return std::unique_ptr<T, Free<kFree>>(made);
}

std::string ErrorText(int error) {
  char text[256] = "";
  pcre2_get_error_message(error, reinterpret_cast<PCRE2_UCHAR*>(text), sizeof text);
  return text;
}

PCRE2_SPTR Bytes(std::string_view text) {
  return reinterpret_cast<PCRE2_SPTR>(text.data());
}

// PCRE2 knows look-behinds, inline options and more that begin with "(?" or "(*". An expression that uses
// them was written for another engine and must not pass as understood.
void RefuseForeignGroups(std::string_view expression) {
  bool in_class = false;
  for (std::size_t i = 0; i < expression.size(); ++i) {
    const char c = expression[i];
    const std::string_view next = expression.substr(i + 1, 2);
    // The character after a backslash is skipped, so "\(?" is a literal parenthesis and passes.
    // Inside a class a parenthesis is literal too: "[(?]" passes.
    if (c == '\\') {
      ++i;
    } else if (c == '[' || c == ']') {
      in_class = c == '[';
    } else if (c == '(' && !in_class && (next.starts_with('?') || next.starts_with('*'))) {
      // Only plain groups and the two look-aheads are let through. "(?i)a" is refused at offset 0.
      if (next == "?:" || next == "?=" || next == "?!") continue;
      throw PatternError(fmt::format("unknown kind of group at offset {}", i));
    }
  }
}

}  // namespace

Pattern::Pattern(std::string_view expression, Case letter_case) {
  RefuseForeignGroups(expression);
  const auto context = Own<pcre2_compile_context_free>(pcre2_compile_context_create(nullptr));
  // Keeps "." from matching either a carriage return or a line feed.
  pcre2_set_newline(context.get(), PCRE2_NEWLINE_ANYCRLF);
  // "$" matches at the very end only, not before a final line feed; a reference to a group that
  // took no part matches nothing, successfully; "[]" is a class that never matches. UTF mode is
  // off, so "." takes one byte and offsets count bytes.
  const std::uint32_t options = PCRE2_DOLLAR_ENDONLY | PCRE2_MATCH_UNSET_BACKREF | PCRE2_ALLOW_EMPTY_CLASS |
                                (letter_case == Case::kIgnore ? PCRE2_CASELESS : 0);
  const std::string text = std::string(kCallout).append(expression);
  int error = 0;
  std::size_t offset = 0;
  pcre2_code* code = pcre2_compile(Bytes(text), text.size(), options, &error, &offset, context.get());
  // The offset counts the four characters of kCallout, which the caller never wrote: 7 in the
  // joined text is 3 in the expression.
  if (!code) throw PatternError(fmt::format("{} at offset {}", ErrorText(error), offset - kCallout.size()));
  code_.reset(code, pcre2_code_free);
}

// Never freed, so the reference holds until the process ends. Each call compiles and keeps another
// one, so the caller should hold on to the result.
const Pattern& Pattern::Lasting(std::string_view expression, Case letter_case) {
  return *new Pattern(expression, letter_case);
}

std::optional<Pattern::Match> Pattern::Find(std::string_view text, std::size_t from) const {
  return Run(text, from, 0);
}

// "a*" in "baa" gives an empty match at 0, then "aa" (1, 3), then an empty one at 3. After an
// empty match the search resumes at the same place but may not be empty there.
std::vector<Pattern::Match> Pattern::FindAll(std::string_view text) const {
  std::vector<Match> matches;
  std::size_t from = 0;
  std::uint32_t options = 0;
  while (std::optional<Match> match = Run(text, from, options)) {
    from = match->End();
    options = match->Start() == from ? PCRE2_NOTEMPTY_ATSTART : 0;  // or the same match would come for ever
    matches.push_back(std::move(*match));
  }
  return matches;
}

std::optional<Pattern::Match> Pattern::MatchWhole(std::string_view text) const {
  // Both ends are conditions of the match itself, so "a|ab" matches the whole of "ab". Measuring
  // what Find returns would see only "a".
  return Run(text, 0, PCRE2_ANCHORED | PCRE2_ENDANCHORED);
}

std::string Pattern::Replace(std::string_view text, std::string_view format) const {
  return ReplaceEach(text, [format](const Match& match) { return match.Format(format); });
}

std::string Pattern::ReplaceEach(std::string_view text,
                                 const std::function<std::string(const Match&)>& by) const {
  std::string replaced;
  std::size_t copied = 0;
  // All matches are found before `by` is first called. They run from left to right without
  // overlap, so the stretch from copied to the next start is never negative.
  for (const Match& match : FindAll(text)) {
    replaced += text.substr(copied, match.Start() - copied);
    replaced += by(match);
    copied = match.End();
  }
  return replaced += text.substr(copied);
}

// The whole text is passed along with the offset, so "\b" at from still sees the byte before it
// and "^" doesn't match there unless from is 0.
std::optional<Pattern::Match> Pattern::Run(std::string_view text, std::size_t from,
                                           std::uint32_t options) const {
  if (!code_ || from > text.size()) return std::nullopt;
  const auto context = Own<pcre2_match_context_free>(pcre2_match_context_create(nullptr));
  // Time and steps start anew with each call, so FindAll has a second for each match and not for
  // all of them.
  Clock::time_point end = Clock::now() + kMaxTime;
  pcre2_set_match_limit(context.get(), kMaxSteps);
  pcre2_set_heap_limit(context.get(), kMaxHeapKiB);
  pcre2_set_callout(context.get(), CheckTime, &end);

  const auto data = Own<pcre2_match_data_free>(pcre2_match_data_create_from_pattern(code_.get(), nullptr));
  const int result =
      pcre2_match(code_.get(), Bytes(text), text.size(), from, options, data.get(), context.get());
  if (result == PCRE2_ERROR_NOMATCH) return std::nullopt;
  // A limit that was reached ends here as an exception, so it can't be mistaken for text without a
  // match.
  if (result < 0) throw PatternError(ErrorText(result));

  Match match;
  match.text_ = text;
  const std::size_t* offsets = pcre2_get_ovector_pointer(data.get());
  // The count is that of the expression's groups plus one for the whole match, whether they took
  // part or not, so the indexes in groups_ stay those of the expression.
  for (std::uint32_t i = 0; i < pcre2_get_ovector_count(data.get()); ++i) {
    match.groups_.emplace_back(offsets[2 * i], offsets[2 * i + 1]);
  }
  return match;
}

Pattern::Match::Range Pattern::Match::Offsets(std::size_t group) const {
  if (group < groups_.size() && groups_[group].first != PCRE2_UNSET) return groups_[group];
  // A group that doesn't exist or took no part is an empty range at the end of the text: (10, 10)
  // for ten bytes. It can be cut out like any other.
  return {text_.size(), text_.size()};
}

std::string Pattern::Match::Format(std::string_view format) const {
  std::string text;
  for (std::size_t i = 0; i < format.size(); ++i) {
    // Two characters are as far as a reference looks, so "$123" is group 12 followed by "3". A "$"
    // before anything else, or at the end, stands for itself.
    const std::string_view next = format.substr(i + 1, 2);
    unsigned group = 0;
    if (format[i] != '$') {
      text += format[i];
    } else if (next.starts_with('$') || next.starts_with('&')) {
      text += next[0] == '$' ? next.substr(0, 1) : Text();
      ++i;
    } else if (const auto number = std::from_chars(next.data(), next.data() + next.size(), group);
               number.ec == std::errc()) {
      text += Text(group);
      i += number.ptr - next.data();
    } else {
      text += '$';
    }
  }
  return text;
}

std::string regex_escape(std::string_view text) {
  constexpr std::string_view kSpecial = "-[]{}()*+?.,\\^$|#";
  std::string escaped;
  for (const char c : text) {
    if (is_space(c) || kSpecial.find(c) != std::string_view::npos) escaped += '\\';
    escaped += c;
  }
  return escaped;
}

}  // namespace talvo::nn
