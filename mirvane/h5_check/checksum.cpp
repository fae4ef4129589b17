// See checksum.h. Three words take in twelve bytes at a time; each step of stirring changes one of them by its
// neighbours.
#include "h5_check/checksum.h"

#include <array>
#include <bit>

namespace talvo::nn::h5 {
namespace {

using Words = std::array<std::uint32_t, 3>;

void Add(std::string_view bytes, Words& words) {
  for (std::size_t i = 0; i < bytes.size(); ++i)
    words[i / 4] += std::uint32_t{static_cast<unsigned char>(bytes[i])} << 8 * (i % 4);
}

void Stir(Words& words) {
  for (std::size_t i = 0; const int turn : {4, 6, 8, 16, 19, 4}) {
    std::uint32_t& before = words[(i + 2) % 3];
    words[i % 3] = (words[i % 3] - before) ^ std::rotl(before, turn);
    before += words[++i % 3];
  }
}

void StirAtTheEnd(Words& words) {
  for (std::size_t i = 2; const int turn : {14, 11, 25, 16, 4, 14, 24}) {
    const std::uint32_t before = words[(i + 2) % 3];
    std::uint32_t& word = words[i++ % 3];
    word = (word ^ before) - std::rotl(before, turn);
  }
}

}  // namespace

std::uint32_t Checksum(std::string_view bytes) {
  Words words;
  words.fill(0xdeadbeef + static_cast<std::uint32_t>(bytes.size()));
  for (; bytes.size() > 12; bytes.remove_prefix(12)) {
    Add(bytes.substr(0, 12), words);
    Stir(words);
  }
  Add(bytes, words);
  if (!bytes.empty()) StirAtTheEnd(words);
  return words[2];
}

}  // namespace talvo::nn::h5
