// Regular expressions for text of any length and origin.
//
//   const Pattern code("\\b(\\w+) code is (\\d+)", Pattern::Case::kIgnore);
//   if (std::optional<Pattern::Match> match = code.Find(text)) Use(match->Text(2));
//   text = code.Replace(text, "$1 code");
//
// The grammar is ECMAScript's on single bytes: letters, digits and white space are the ASCII ones, "^" and
// "$" match at the ends of the text alone. A search that takes too many steps, too much memory or a second
// throws; it never exhausts the stack.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct pcre2_real_code_8;

namespace talvo::nn {

// An expression that doesn't compile, or a search that reached a limit. The message quotes neither the
// expression nor the text.
class PatternError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Compiled once, cheap to copy, usable from any number of threads at once.
class Pattern {
 public:
  enum class Case { kDistinguish, kIgnore };
  class Match;

  // Matches nothing. The empty expression matches everywhere.
  Pattern() = default;
  explicit Pattern(std::string_view expression, Case letter_case = Case::kDistinguish);
  // For static variables: a pattern that is never destroyed, since a host may still call while its process
  // ends.
  static const Pattern& Lasting(std::string_view expression, Case letter_case = Case::kDistinguish);

  // The first match that begins at `from` or later. What lies before `from` still counts for "^" and "\b";
  // pass a part of the text where it shouldn't.
  std::optional<Match> Find(std::string_view text, std::size_t from = 0) const;
  // All matches from left to right; they don't overlap.
  std::vector<Match> FindAll(std::string_view text) const;
  // A match that spans the whole text.
  std::optional<Match> MatchWhole(std::string_view text) const;
  // Replaces all matches by the format, see Match::Format.
  std::string Replace(std::string_view text, std::string_view format) const;
  // Replaces all matches by what the function makes of each.
  std::string ReplaceEach(std::string_view text, const std::function<std::string(const Match&)>& by) const;

 private:
  std::optional<Match> Run(std::string_view text, std::size_t from, std::uint32_t options) const;

  std::shared_ptr<const pcre2_real_code_8> code_;
};

// Where a pattern and its groups matched; group 0 is the whole match. A group that took no part in the match,
// or that the pattern doesn't have, is an empty one at the end of the text. The text must outlive the match.
class Pattern::Match {
 public:
  std::size_t Start(std::size_t group = 0) const { return Offsets(group).first; }
  std::size_t End(std::size_t group = 0) const { return Offsets(group).second; }
  std::string_view Text(std::size_t group = 0) const {
    return text_.substr(Start(group), End(group) - Start(group));
  }
  // The format with "$1" to "$99" replaced by the groups, "$&" by the whole match and "$$" by "$".
  std::string Format(std::string_view format) const;

 private:
  friend class Pattern;
  using Range = std::pair<std::size_t, std::size_t>;

  Range Offsets(std::size_t group) const;

  std::string_view text_;
  std::vector<Range> groups_;
};

// An expression that matches exactly the text.
std::string regex_escape(std::string_view text);

}  // namespace talvo::nn
