// See words.h.
#include "pii/rules/words.h"

#include <algorithm>

#include "text/ascii.h"
#include "text/pattern.h"

namespace talvo::nn {

// Cuts text into words and takes windows of words or bytes around a place. The word functions work
// on the spans from tokenize_words, the byte windows all go through BytesAround, and the views
// returned point into the caller's text, which must outlive them. The last word has no white space
// after it, so the npos of its search is cut to the size of the text.
std::vector<Span> tokenize_words(std::string_view text) {
  std::vector<Span> words;
  for (std::size_t end = 0;;) {
    const std::size_t start = text.find_first_not_of(kWhiteSpace, end);
    if (start == std::string_view::npos) return words;
    end = std::min(text.find_first_of(kWhiteSpace, start), text.size());
    words.push_back({start, end});
  }
}

std::vector<std::string> split_with_separators(std::string_view text) {
  // The last three bytes are those of the em dash.
  static const Pattern& separator = Pattern::Lasting(R"((\s+|[,\.!?;:\x2D\xE2\x80\x94]+))");
  std::vector<std::string> pieces;
  std::size_t done = 0;
  for (const Pattern::Match& match : separator.FindAll(text)) {
    // Adjacent separators leave no empty piece between them: "a, b" gives "a", ",", " " and "b".
    if (match.Start() > done) pieces.emplace_back(Span{done, match.Start()}.In(text));
    pieces.emplace_back(match.Text());
    done = match.End();
  }
  if (done < text.size()) pieces.emplace_back(text.substr(done));
  return pieces;
}

std::string_view FirstWords(std::string_view text, std::int32_t n) {
  const std::vector<Span> words = tokenize_words(text);
  // Must come before the cast to size_t, where a negative n would turn huge and select every word.
  if (n < 1 || words.empty()) return "";
  return text.substr(0, words[std::min<std::size_t>(n, words.size()) - 1].end);
}

std::string JoinedWords(std::string_view text) {
  std::string joined;
  for (const Span& word : tokenize_words(text)) {
    if (!joined.empty()) joined += ' ';
    joined += word.In(text);
  }
  return joined;
}

std::string last_n_words_before(std::string_view text, std::size_t position, std::int32_t n) {
  const std::string_view before = text.substr(0, position);
  const std::vector<Span> words = tokenize_words(before);
  if (n < 1 || words.empty()) return "";
  // With "pin is  42", place 8 and n = 2, this gives "pin is". A word that the place cuts in two
  // counts with its front part.
  return JoinedWords(before.substr(words[words.size() - std::min<std::size_t>(n, words.size())].start));
}

std::string_view BytesBefore(std::string_view text, std::size_t position, std::int32_t count) {
  return BytesAround(text, {position, position}, count, 0);
}

std::string_view BytesAfter(std::string_view text, std::size_t position, std::int32_t count) {
  return BytesAround(text, {position, position}, 0, count);
}

std::string_view BytesAround(std::string_view text, Span span, std::int32_t before, std::int32_t after) {
  // Limited to span.start, as the unsigned offset would wrap below zero. The end may pass the
  // text, since substr cuts it there.
  span.start -= std::min<std::size_t>(std::max(before, 0), span.start);
  span.end += std::max(after, 0);
  return span.In(text);
}

std::int32_t CountDigits(std::string_view text) {
  return static_cast<std::int32_t>(std::ranges::count_if(text, is_digit));
}

bool IsDigits(std::string_view text) {
  // all_of is true for an empty range, hence the first test.
  return !text.empty() && std::ranges::all_of(text, is_digit);
}

bool IsLetters(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, is_letter);
}

bool IsOneLetterRepeated(std::string_view text) {
  const std::string lower = to_lower(std::string(text));
  // IsLetters goes first and rejects the empty text before lower[0] is read.
  return IsLetters(lower) && lower.find_first_not_of(lower[0]) == std::string::npos;
}

bool ReplaceFirst(std::string& text, std::string_view part, std::string_view by) {
  const std::size_t position = text.find(part);
  if (position == std::string::npos) return false;
  text.replace(position, part.size(), by);
  return true;
}

std::string make_placeholder(std::uint64_t index) {
  // The closing bytes keep the placeholder of 1 from being found inside that of 12.
  return "\x02\x03TAG" + std::to_string(index) + "\x03\x02";
}

}  // namespace talvo::nn
