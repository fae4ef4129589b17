// Words and punctuation marks, then the tokens that they are made of.
#include "text/bert_tokenizer.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <span>

namespace talvo::nn {
namespace {

enum class Kind { kSpace, kPunctuation, kWord };

// Letters and digits of every script belong to words, and so does what is no UTF-8 (a negative code point).
Kind KindOf(UChar32 character) {
  // 0xA0 is the no-break space. Wider blanks don't count as space here: U+3000 belongs to a word.
  if (character == '\t' || character == '\n' || character == '\r' || character == ' ' || character == 0xA0) {
    return Kind::kSpace;
  }
  const auto in = [character](UChar32 first, UChar32 last) {
    return first <= character && character <= last;
  };
  const bool ascii_mark = in('!', '/') || in(':', '@') || in('[', '`') || in('{', '~');
  // The second range is Unicode's general punctuation, with its dashes and curly quotes. It also
  // holds blanks such as U+2003, which therefore become tokens instead of being dropped.
  return ascii_mark || in(0x2000, 0x206F) ? Kind::kPunctuation : Kind::kWord;
}

}  // namespace

// A mark is always a token of its own, while word characters join the token before them if that is
// a word. "it's 5" gives "it" (0, 2), "'" (2, 3), "s" (3, 4) and "5" (5, 6).
std::vector<BertTokenizer::BasicToken> BertTokenizer::basicTokenize(const std::string& text) const {
  std::vector<BasicToken> tokens;
  Kind before = Kind::kSpace;
  for (std::size_t position = 0; position < text.size();) {
    const std::size_t start = position;
    UChar32 character = 0;
    // Moves position past the whole character, by one byte at least even in damaged UTF-8, so the
    // loop ends and no character is split.
    U8_NEXT(text.data(), position, text.size(), character);
    const Kind kind = KindOf(character);
    if (kind != Kind::kSpace) {
      if (kind == Kind::kPunctuation || before != Kind::kWord) {
        tokens.push_back({"", static_cast<std::int32_t>(start), 0});
      }
      tokens.back().text.append(text, start, position - start);
      tokens.back().end = static_cast<std::int32_t>(position);
    }
    before = kind;
  }
  return tokens;
}

BertEncoding BertTokenizer::encode(const std::string& text, int maxLength, TruncationSide side) const {
  const std::vector<SubToken> tokens = Tokenize(text);
  // Two places are set aside for the framing tokens, and a maxLength below 2 counts as 2. With
  // maxLength 5 and seven tokens, three are kept: the last three for Left, the first three
  // otherwise.
  const std::size_t count = std::min<std::size_t>(std::max(maxLength, 2) - 2, tokens.size());
  const std::span all(tokens);
  const std::span kept = side == TruncationSide::Left ? all.last(count) : all.first(count);

  BertEncoding encoding;
  const auto append = [&encoding](std::int64_t id, std::size_t start, std::size_t end) {
    encoding.input_ids.push_back(id);
    encoding.offsets.emplace_back(start, end);
  };
  encoding.input_ids.reserve(count + 2);
  encoding.offsets.reserve(count + 2);
  append(wordpiece_.cls_token_id_, 0, 0);
  for (const SubToken& token : kept) append(token.id, token.start, token.end);
  append(wordpiece_.sep_token_id_, 0, 0);
  encoding.attention_mask.assign(encoding.input_ids.size(), 1);
  return encoding;
}

// Special tokens cut the text into stretches, and `done` is where the current stretch begins. In
// "hi [SEP] yo" the words of bytes 0 to 3 come first, then the special token (3, 8), then the
// words of bytes 8 to 11.
std::vector<SubToken> BertTokenizer::Tokenize(std::string_view text) const {
  std::vector<SubToken> tokens;
  tokens.reserve(text.size() / 2 + 4);
  std::size_t done = 0;
  for (std::size_t position = 0; position < text.size();) {
    // The set has no order, so if two entries matched here, either could win. An empty entry would
    // match everywhere and never move position on, hence the check.
    const auto special = std::find_if(special_tokens_.begin(), special_tokens_.end(), [&](const auto& token) {
      return !token.empty() && text.substr(position).starts_with(token);
    });
    if (special == special_tokens_.end()) {
      ++position;
      continue;
    }
    AppendWords(text, done, position, tokens);
    done = position + special->size();
    const auto found = wordpiece_.vocab_.find(*special);
    tokens.push_back(
        {found == wordpiece_.vocab_.end() ? wordpiece_.unk_token_id_ : found->second, position, done});
    position = done;
  }
  AppendWords(text, done, text.size(), tokens);
  return tokens;
}

void BertTokenizer::AppendWords(std::string_view text, std::size_t start, std::size_t end,
                                std::vector<SubToken>& tokens) const {
  for (const BasicToken& word : basicTokenize(std::string(text.substr(start, end - start)))) {
    for (const SubToken& piece : wordpiece_.tokenizeWithOffsets(word.text)) {
      // Places add up: the piece's in the word, the word's in the stretch, the stretch's in the
      // text. In the stretch " yo" from byte 8 the word starts at 1, so its first piece starts at
      // 9.
      const std::size_t offset = start + word.start;
      tokens.push_back({piece.id, offset + piece.start, offset + piece.end});
    }
  }
}

}  // namespace talvo::nn
