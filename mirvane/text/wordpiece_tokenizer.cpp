// Vocabulary look-ups, the longest piece first.
#include "text/wordpiece_tokenizer.h"

#include <algorithm>
#include <string_view>

#include "text/ascii.h"

namespace talvo::nn {

// Fills the map from token to id and cuts words by searching in it. The ids of the special tokens
// are taken from the same map, so they are set after it is complete. tokenizeWithOffsets() does
// the cutting, and tokenize() keeps only the ids of its result.
void WordPieceTokenizer::loadVocab(const std::string& text) {
  vocab_.clear();
  std::string_view rest = text;
  if (rest.ends_with('\0')) rest.remove_suffix(1);  // the reader of model files adds one
  for (std::int32_t id = 0; !rest.empty(); ++id) {
    std::string_view line = rest.substr(0, rest.find('\n'));
    // The last line may lack a newline; the minimum keeps the cut within the text.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    vocab_[std::string(line)] = id;
  }

  const auto id_of = [this](const char* token, std::int32_t usual) {
    const auto found = vocab_.find(token);
    return found == vocab_.end() ? usual : found->second;
  };
  cls_token_id_ = id_of("[CLS]", 101);
  sep_token_id_ = id_of("[SEP]", 102);
  pad_token_id_ = id_of("[PAD]", 0);
  unk_token_id_ = id_of("[UNK]", 100);
}

std::vector<SubToken> WordPieceTokenizer::tokenizeWithOffsets(const std::string& word) const {
  std::vector<SubToken> unknown{{unk_token_id_, 0, word.size()}};
  if (word.size() > static_cast<std::size_t>(max_input_chars_per_word_)) return unknown;

  const std::string text = do_lower_case_ ? to_lower(word) : word;
  std::vector<SubToken> pieces;
  std::string piece;
  // "unaffable" gives "un" for bytes 0 to 2, then "##aff" to 5 and "##able" to 9. An empty word
  // gives no pieces.
  for (std::size_t start = 0; start < text.size(); start = pieces.back().end) {
    piece = start > 0 ? "##" : "";
    piece.append(text, start);
    std::size_t end = text.size();
    auto found = vocab_.find(piece);
    // The piece and its end shrink together, and the search stops before a bare "##" is tried.
    while (found == vocab_.end() && --end > start) {
      piece.pop_back();
      found = vocab_.find(piece);
    }
    if (found == vocab_.end()) return unknown;
    pieces.push_back({found->second, start, end});
  }
  return pieces;
}

std::vector<std::int32_t> WordPieceTokenizer::tokenize(const std::string& word) const {
  std::vector<std::int32_t> ids;
  for (const SubToken& piece : tokenizeWithOffsets(word)) ids.push_back(piece.id);
  return ids;
}

}  // namespace talvo::nn
