// Phrase replacement on the code points of a text.
#include "sparrowhawk/normalizer.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <fstream>
#include <optional>
#include <string_view>

namespace sparrowhawk {
namespace {

// Decodes a sentence once into case-folded code points and then walks over them, at each word
// boundary trying the longest phrase of the table first. Setup fills the table, with keys folded
// by the same Decode; until then text comes out as it went in. Case is folded one code point for
// one, so the offsets, one more than there are code points, lead back to the original bytes of
// whatever isn't replaced.
struct Text {
  std::u32string folded;             // letters without their case
  std::vector<std::size_t> offsets;  // where each code point begins in the bytes, and where the last one ends

  // A word begins or ends here.
  bool IsBoundary(std::size_t position) const {
    const auto in_word = [this](std::size_t i) {
      return i < folded.size() && u_isalnum(static_cast<UChar32>(folded[i]));
    };
    // Outside the text nothing is a word: in "one, two" the boundaries are 0, 3, 5 and 8.
    return in_word(position) != (position > 0 && in_word(position - 1));
  }
};

std::optional<Text> Decode(std::string_view bytes) {
  Text text{{}, {0}};
  for (std::size_t position = 0; position < bytes.size(); text.offsets.push_back(position)) {
    UChar32 character = 0;
    U8_NEXT(bytes.data(), position, bytes.size(), character);
    if (character < 0) return std::nullopt;
    text.folded.push_back(u_foldCase(character, U_FOLD_CASE_DEFAULT));
  }
  return text;
}

}  // namespace

bool Normalizer::Setup(const std::string& configuration, const std::string& prefix) {
  std::ifstream table(prefix + "classify/tokenize_and_classify.far");
  if (!std::ifstream(prefix + configuration) || !table) return false;
  written_.clear();
  longest_ = 0;
  for (std::string line; std::getline(table, line);) {
    const std::size_t tab = line.find('\t');
    const std::optional<Text> spoken = Decode(std::string_view(line).substr(0, tab));
    // Without a tab, tab + 1 would wrap to 0 and the whole line would become its own replacement.
    if (tab == std::string::npos || !spoken) return false;
    // Of two lines with the same phrase the later one counts.
    written_[spoken->folded] = line.substr(tab + 1);
    longest_ = std::max(longest_, spoken->folded.size());
  }
  return true;
}

std::vector<std::string> Normalizer::SentenceSplitter(const std::string& text) const {
  std::vector<std::string> sentences;
  std::size_t start = 0;
  for (std::size_t i = 1; i < text.size(); ++i) {
    // Only one blank is swallowed: "Yes.  No" gives "Yes." and " No".
    if (text[i] != ' ' || std::string_view(".?!").find(text[i - 1]) == std::string_view::npos) continue;
    sentences.push_back(text.substr(start, i - start));
    start = i + 1;
  }
  if (start < text.size()) sentences.push_back(text.substr(start));
  return sentences;
}

bool Normalizer::Normalize(const std::string& sentence, std::string* normalized) const {
  const std::optional<Text> text = Decode(sentence);
  if (!text) return false;
  // Cleared only after the decoding, so a sentence that isn't UTF-8 leaves the output alone.
  normalized->clear();
  const std::u32string& folded = text->folded;
  for (std::size_t start = 0; start < folded.size();) {
    std::size_t length = text->IsBoundary(start) ? std::min(longest_, folded.size() - start) : 0;
    // With "one" and "one hundred" in the table, the 11 code points of the longer phrase end
    // inside a word of "one hundreds", so the length shrinks to 3 and "one" is replaced.
    while (length > 0 &&
           !(text->IsBoundary(start + length) && written_.contains(folded.substr(start, length)))) {
      --length;
    }
    if (length > 0) {
      *normalized += written_.at(folded.substr(start, length));
      start += length;
    } else {
      normalized->append(sentence, text->offsets[start], text->offsets[start + 1] - text->offsets[start]);
      ++start;
    }
  }
  return true;
}

}  // namespace sparrowhawk
