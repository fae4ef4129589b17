// Three bytes are four characters of six bits each.
#include "common/base64.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <stdexcept>

namespace talvo {
namespace {

constexpr std::string_view kStandard = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrl = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

std::uint32_t Value(char character) {
  const std::size_t value = std::min(kStandard.find(character), kUrl.find(character));
  if (value == std::string_view::npos) throw std::runtime_error("Input is not valid base64-encoded data.");
  return static_cast<std::uint32_t>(value);
}

bool EndsGroup(std::string_view text, std::size_t position) {
  return position >= text.size() || text[position] == '=' || text[position] == '.';
}

std::string InLines(const std::string& text, std::size_t length) {
  std::string lines;
  lines.reserve(text.size() + text.size() / length);
  for (std::size_t start = 0; start < text.size(); start += length) {
    if (start > 0) lines += '\n';
    lines.append(text, start, length);
  }
  return lines;
}

}  // namespace

std::string base64_encode(std::string_view bytes, bool url) {
  const std::string_view alphabet = url ? kUrl : kStandard;
  const char padding = url ? '.' : '=';
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (; !bytes.empty(); bytes.remove_prefix(std::min<std::size_t>(3, bytes.size()))) {
    const auto byte = [&](std::size_t i) -> std::uint32_t {
      return i < bytes.size() ? static_cast<std::uint8_t>(bytes[i]) : 0;
    };
    const std::uint32_t group = byte(0) << 16 | byte(1) << 8 | byte(2);
    text += alphabet[group >> 18];
    text += alphabet[group >> 12 & 63];
    text += bytes.size() > 1 ? alphabet[group >> 6 & 63] : padding;
    text += bytes.size() > 2 ? alphabet[group & 63] : padding;
  }
  return text;
}

std::string base64_encode(const unsigned char* data, std::size_t length, bool url) {
  return base64_encode(std::string_view(reinterpret_cast<const char*>(data), length), url);
}

std::string base64_encode_pem(std::string_view bytes) {
  return InLines(base64_encode(bytes), 64);
}

std::string base64_encode_mime(std::string_view bytes) {
  return InLines(base64_encode(bytes), 76);
}

std::string base64_decode(std::string_view text, bool remove_linebreaks) {
  if (remove_linebreaks) {
    std::string without(text);
    std::erase(without, '\n');
    return base64_decode(without);
  }
  std::string bytes;
  bytes.reserve((text.size() + 3) / 4 * 3);
  for (std::size_t i = 0; i < text.size(); i += 4) {
    std::uint32_t group = Value(text.at(i + 1)) << 12 | Value(text[i]) << 18;
    bytes += static_cast<char>(group >> 16);
    if (EndsGroup(text, i + 2)) continue;
    group |= Value(text[i + 2]) << 6;
    bytes += static_cast<char>(group >> 8);
    if (EndsGroup(text, i + 3)) continue;
    bytes += static_cast<char>(group | Value(text[i + 3]));
  }
  return bytes;
}

template <typename T>
std::vector<T> base64_decode_toVector(std::string_view text) {
  const std::string bytes = base64_decode(text);
  if (bytes.size() % sizeof(T) != 0) {
    throw std::runtime_error(
        fmt::format("Decoded data size {} is not a multiple of type size {}", bytes.size(), sizeof(T)));
  }
  std::vector<T> values(bytes.size() / sizeof(T));
  std::copy(bytes.begin(), bytes.end(), reinterpret_cast<char*>(values.data()));
  return values;
}

template std::vector<float> base64_decode_toVector(std::string_view text);

}  // namespace talvo
