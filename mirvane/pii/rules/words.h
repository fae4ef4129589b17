// Cutting a text into words, and looking at what stands around a place in it.
//
// A word is a run of bytes that are no white space. Places are byte offsets and lie within the text; a count
// of bytes or words below one gives nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace talvo::nn {

// From byte `start` to before byte `end`.
struct Span {
  std::size_t start = 0;
  std::size_t end = 0;

  std::string_view In(std::string_view text) const { return text.substr(start, end - start); }
  bool Overlaps(const Span& other) const { return start < other.end && other.start < end; }
  bool operator==(const Span&) const = default;
};

std::vector<Span> tokenize_words(std::string_view text);
// Words, runs of white space and runs of punctuation; together they are the text.
std::vector<std::string> split_with_separators(std::string_view text);

// The text up to the end of its n-th word, or of its last.
std::string_view FirstWords(std::string_view text, std::int32_t n);
// The words of the text with one blank between them.
std::string JoinedWords(std::string_view text);
// The last words before the place, with one blank between them.
std::string last_n_words_before(std::string_view text, std::size_t position, std::int32_t n);

// As many of these bytes as the text has.
std::string_view BytesBefore(std::string_view text, std::size_t position, std::int32_t count);
std::string_view BytesAfter(std::string_view text, std::size_t position, std::int32_t count);
// The span with the bytes on either side.
std::string_view BytesAround(std::string_view text, Span span, std::int32_t before, std::int32_t after);

std::int32_t CountDigits(std::string_view text);
// These three are false for the empty text.
bool IsDigits(std::string_view text);
bool IsLetters(std::string_view text);
bool IsOneLetterRepeated(std::string_view text);

// Changes nothing when the text doesn't hold `part`; tells whether it did.
bool ReplaceFirst(std::string& text, std::string_view part, std::string_view by);

// What stands in for a tag while patterns must not see it. No transcript holds these bytes.
std::string make_placeholder(std::uint64_t index);

}  // namespace talvo::nn
