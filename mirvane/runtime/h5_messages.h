// Checks single messages of the objects in an HDF5 file: what an object is, told in a few bytes each.
// h5_structure.h is for the whole file.
//
// Every function throws std::runtime_error when the message is damaged, and Unknown when it has a version
// that is not known here.
#pragma once

#include <bitset>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>
#include <vector>

namespace talvo::nn::h5 {

struct Unknown {};

void Require(bool sound);  // throws std::runtime_error
void Know(bool known);     // throws Unknown
[[noreturn]] void RefuseOtherFiles();

// An address that stands for none.
constexpr std::uint64_t kNowhere = std::numeric_limits<std::uint64_t>::max();

// How many bytes an address and a length take in this file.
struct Widths {
  std::size_t address = 8;
  std::size_t length = 8;
};

// A part of the file, taken from front to back. Numbers are little-endian.
class Bytes {
 public:
  explicit Bytes(std::string_view bytes, Widths widths = {}) : rest_(bytes), widths_(widths) {}

  std::size_t size() const { return rest_.size(); }
  const Widths& widths() const { return widths_; }

  Bytes Take(std::uint64_t size);
  std::uint64_t Number(std::size_t size);
  std::uint64_t Address();
  std::uint64_t Length() { return Number(widths_.length); }
  // The size of the text that begins here, with its final NUL. There has to be one.
  std::size_t TextSize() const;

 private:
  std::string_view rest_;
  Widths widths_;
};

// What the messages of a dataset say about its elements.
struct Elements {
  std::bitset<32> kinds;              // of messages that were there
  std::optional<std::uint64_t> size;  // of one
  std::optional<std::uint64_t> rank;
  std::uint64_t count = 0;
  std::uint64_t fill_size = kNowhere;   // of the value that stands for those never written, if there is one
  std::optional<std::uint64_t> stored;  // bytes, when all are in one place
  bool in_chunks = false;               // otherwise
  std::vector<std::uint64_t> chunk;     // the extents of each, followed by the size of an element
  std::uint64_t chunk_tree = kNowhere;
  std::uint64_t filters = 0;  // a bit for each
};

// Returns the size of a value.
std::uint64_t CheckType(Bytes& message, unsigned depth = 0);

void CheckSpace(Bytes message, Elements& elements);
void CheckFill(Bytes message, Elements& elements);
void CheckOldFill(Bytes message, Elements& elements);
void CheckLayout(Bytes message, Elements& elements);
void CheckFilters(Bytes message, Elements& elements);

// Whether all of these fit together.
void CheckElements(const Elements& elements);

// The smaller of the product and kNowhere.
std::uint64_t Product(std::uint64_t a, std::uint64_t b);

}  // namespace talvo::nn::h5
