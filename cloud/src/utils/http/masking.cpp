// What a word is. Request and reply are cut into words in the same way.
#include "utils/http/masking.h"

#include <curl/curl.h>

#include <algorithm>
#include <cctype>
#include <memory>

#include "utils/http/message.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::http {
namespace {

constexpr std::size_t kLongestText = 1000;

bool is_in_word(unsigned char c) {
  return std::isalnum(c) != 0 || c == '-' || c == '_' || c >= 0x80;
}

// Takes a word, an escape of JSON or one other character off the text, which is not empty.
std::string_view take_piece(std::string_view& text) {
  auto size = static_cast<std::size_t>(std::ranges::find_if_not(text, is_in_word) - text.begin());
  if (size == 0) size = text.starts_with("\\u") ? 6 : text.starts_with('\\') ? 2 : 1;
  const std::string_view piece = text.substr(0, size);
  text.remove_prefix(piece.size());
  return piece;
}

// The shortest count too: a card number may have been spoken digit by digit.
void add_words(std::string_view text, Words& words) {
  while (!text.empty()) {
    const std::string_view piece = take_piece(text);
    const bool is_member_name = text.starts_with("\":");
    if (is_in_word(piece.front()) && !is_member_name) words.emplace_back(piece);
  }
}

void add_words_of_both_forms(std::string_view text, Words& words) {
  add_words(text, words);
  if (text.find('%') == std::string_view::npos) return;
  int size = 0;
  const std::unique_ptr<char, decltype(&curl_free)> decoded(
      curl_easy_unescape(nullptr, text.data(), static_cast<int>(text.size()), &size), curl_free);
  if (!decoded) throw std::bad_alloc();
  add_words({decoded.get(), static_cast<std::size_t>(size)}, words);
}

}  // namespace

Words words_of(const Message& request) {
  Words words;
  const std::string_view url = request.url.text;
  add_words_of_both_forms(url.substr(std::min(url.find('?'), url.size())), words);
  for (const auto& [name, value] : request.headers) add_words(value, words);
  if (const auto* text = std::get_if<std::string>(&request.body)) add_words_of_both_forms(*text, words);
  if (const auto* form = std::get_if<MultipartForm>(&request.body))
    for (const auto& [name, value] : form->texts) add_words(value, words);
  std::ranges::sort(words);
  return words;
}

std::string without_request(std::string_view reply, const Words& request) {
  std::string masked;
  while (!reply.empty() && masked.size() < kLongestText) {
    const std::string_view piece = take_piece(reply);
    masked += std::binary_search(request.begin(), request.end(), piece) ? "*" : piece;
  }
  masked.resize(std::min(masked.size(), kLongestText));
  return text::to_valid_utf8(masked);  // the last character may have been cut
}

}  // namespace talvo_sdk::http
