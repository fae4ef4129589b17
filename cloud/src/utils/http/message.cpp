// The rules for headers and redirects.
#include "utils/http/message.h"

#include <algorithm>
#include <cctype>
#include <functional>

#include "utils/text/unicode.h"

namespace talvo_sdk::http {
namespace {

bool same_name(std::string_view one, std::string_view other) {
  return one.size() == other.size() && text::to_lower(one) == text::to_lower(other);
}

constexpr std::size_t kShortestWord = 3;

bool is_in_word(unsigned char c) {
  return std::isalnum(c) != 0 || c == '-' || c == '_' || c == '.' || c >= 0x80;
}

void add_words(std::string_view text, std::vector<std::string_view>& words) {
  while (!text.empty()) {
    const auto end = static_cast<std::size_t>(std::ranges::find_if_not(text, is_in_word) - text.begin());
    const bool is_member_name = text.substr(end).starts_with("\":");
    if (end >= kShortestWord && !is_member_name) words.push_back(text.substr(0, end));
    const bool is_escape = text.substr(end).starts_with('\\');
    text.remove_prefix(std::min(text.size(), end + (is_escape ? 2 : 1)));
  }
}

}  // namespace

std::string without_request(std::string reply, const Message& request) {
  std::vector<std::string_view> words;
  const std::string_view url = request.url.text;
  add_words(url.substr(std::min(url.find('?'), url.size())), words);
  for (const auto& [name, value] : request.headers) add_words(value, words);
  if (const auto* text = std::get_if<std::string>(&request.body)) add_words(*text, words);
  if (const auto* form = std::get_if<MultipartForm>(&request.body))
    for (const auto& [name, value] : form->texts) add_words(value, words);
  // A short word may be part of a long one.
  std::ranges::sort(words, std::greater(), &std::string_view::size);
  for (const std::string_view word : words) {
    for (std::size_t at = 0; (at = reply.find(word, at)) != std::string::npos;)
      reply.replace(at, word.size(), "*");
  }
  return reply;
}

bool is_header_name(std::string_view name) {
  constexpr std::string_view kAllowed =
      "!#$%&'*+-.^_`|~0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  return !name.empty() && name.find_first_not_of(kAllowed) == std::string_view::npos;
}

bool is_header_value(std::string_view value) {
  return std::ranges::all_of(value, [](unsigned char c) { return c == '\t' || (c >= 0x20 && c != 0x7F); });
}

bool has_header(const Headers& headers, std::string_view name) {
  return std::ranges::any_of(headers, [&](const auto& header) { return same_name(header.first, name); });
}

Message redirected(Message message, int status, Url url) {
  // What tells who the user is stays with the server that it was meant for.
  if (url.origin != message.url.origin) {
    std::erase_if(message.headers, [](const auto& header) {
      return !same_name(header.first, "Accept") && !same_name(header.first, "Content-Type") &&
             !same_name(header.first, "Range");
    });
  }
  const bool repeats = status == 307 || status == 308 || message.method == "GET";
  if (!repeats) {
    message.method = "GET";
    message.body = {};
    std::erase_if(message.headers,
                  [](const auto& header) { return same_name(header.first, "Content-Type"); });
  }
  message.url = std::move(url);
  return message;
}

}  // namespace talvo_sdk::http
