// A piece of an HDF5 file in memory, and the ways in which a check of it ends.
#pragma once

#include <cstdint>
#include <limits>
#include <string_view>

namespace talvo::nn::h5 {

// These throw std::runtime_error.
void Require(bool sound);
[[noreturn]] void RefuseOtherFiles();
[[noreturn]] void RefuseUnchecked(std::string_view feature);

// An address that stands for none.
constexpr std::uint64_t kNowhere = std::numeric_limits<std::uint64_t>::max();

// The smaller of the product and kNowhere.
std::uint64_t Product(std::uint64_t a, std::uint64_t b);
// How many pieces of that size it takes to hold the whole.
std::uint64_t Pieces(std::uint64_t whole, std::uint64_t piece);
// How many bytes it takes to write the number down.
std::size_t WidthOf(std::uint64_t number);

// How many bytes an address and a length take in this file.
struct Widths {
  std::size_t address = 8;
  std::size_t length = 8;
};

// Is taken from front to back; taking more than there is counts as damage. Numbers are little-endian.
class Bytes {
 public:
  explicit Bytes(std::string_view bytes, Widths widths = {}) : rest_(bytes), widths_(widths) {}

  std::size_t size() const { return rest_.size(); }
  std::string_view view() const { return rest_; }
  const Widths& widths() const { return widths_; }

  Bytes Take(std::uint64_t size);
  std::uint64_t Number(std::size_t size);
  std::uint64_t Address();
  std::uint64_t Length() { return Number(widths_.length); }
  // Most structures begin with four letters.
  void Expect(std::string_view signature);
  // The size of the text that begins here, with its final NUL. There has to be one.
  std::size_t TextSize() const;

 private:
  std::string_view rest_;
  Widths widths_;
};

}  // namespace talvo::nn::h5
