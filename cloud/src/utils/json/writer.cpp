// The text forms of strings and numbers, and the punctuation around them.
#include "utils/json/writer.h"

#include <charconv>
#include <cmath>
#include <iterator>

#include <fmt/format.h>

#include "utils/text/unicode.h"

namespace talvo_sdk::json {

void append_quoted(std::string& out, std::string_view text) {
  out += '"';
  for (const char character : text::to_valid_utf8(text)) {
    const auto code = static_cast<unsigned char>(character);
    if (character == '"' || character == '\\') {
      out += {'\\', character};
    } else if (code >= 0x20) {
      out += character;
    } else if (code >= '\b' && code <= '\r' && code != '\v') {
      out += {'\\', "btn?fr"[code - '\b']};
    } else {
      fmt::format_to(std::back_inserter(out), "\\u{:04x}", code);
    }
  }
  out += '"';
}

void append_number(std::string& out, double value) {
  if (!std::isfinite(value)) {
    out += "null";
    return;
  }
  const double size = std::abs(value);
  const bool plain = size == 0 || (size >= 1e-5 && size < 1e16);
  char buffer[32];
  char* const end = std::to_chars(std::begin(buffer), std::end(buffer), value,
                                  plain ? std::chars_format::fixed : std::chars_format::scientific)
                        .ptr;
  std::string digits(std::begin(buffer), end);
  if (plain) {
    if (digits.find('.') == std::string::npos) digits += ".0";
  } else if (const std::size_t exponent = digits.find('e') + 2; digits[exponent] == '0') {
    digits.erase(exponent, 1);
  }
  out += digits;
}

// The JSON library could do it too, but its documents end the process when memory runs out while one of them
// is destroyed.
std::string indented(std::string_view json) {
  std::string out;
  std::size_t depth = 0;
  const auto new_line = [&] { out.append("\n").append(2 * depth, ' '); };
  bool in_text = false;
  for (std::size_t i = 0; i < json.size(); ++i) {
    const char character = json[i];
    const bool closes = !in_text && (character == '}' || character == ']');
    const bool empty = closes && (json[i - 1] == '{' || json[i - 1] == '[');
    if (closes) --depth;
    if (closes && !empty) new_line();
    out += character;
    if (character == '"') in_text = !in_text;
    if (in_text) {
      if (character == '\\') out += json[++i];
    } else if (character == ':') {
      out += ' ';
    } else if (character == ',') {
      new_line();
    } else if (character == '{' || character == '[') {
      ++depth;
      if (json[i + 1] != '}' && json[i + 1] != ']') new_line();
    }
  }
  return out;
}

// A comma is due unless this is the first value of the text or in its container, or follows its key. No value
// ends in any of these characters: a string ends in its quotation mark.
void Writer::separate() {
  if (!text_.empty() && std::string_view("{[:").find(text_.back()) == std::string_view::npos) text_ += ',';
}

void Writer::null() {
  separate();
  text_ += "null";
}

void Writer::boolean(bool value) {
  separate();
  text_ += value ? "true" : "false";
}

void Writer::integer(std::int64_t value) {
  separate();
  text_ += fmt::format_int(value).c_str();
}

void Writer::natural(std::uint64_t value) {
  separate();
  text_ += fmt::format_int(value).c_str();
}

void Writer::number(double value) {
  separate();
  append_number(text_, value);
}

void Writer::text(std::string_view value) {
  separate();
  append_quoted(text_, value);
}

void Writer::begin_array() {
  separate();
  text_ += '[';
}

void Writer::end_array() {
  text_ += ']';
}

void Writer::begin_object() {
  separate();
  text_ += '{';
}

void Writer::key(std::string_view key) {
  text(key);
  text_ += ':';
}

void Writer::end_object() {
  text_ += '}';
}

void Writer::fail(std::string_view message) {
  if (error_.empty()) error_ = message;
}

}  // namespace talvo_sdk::json
