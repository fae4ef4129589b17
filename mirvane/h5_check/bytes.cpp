// See bytes.h.
#include "h5_check/bytes.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <stdexcept>
#include <string>

namespace talvo::nn::h5 {

void Require(bool sound) {
  if (!sound) throw std::runtime_error("Damaged hdf5 file");
}

void RefuseOtherFiles() {
  throw std::runtime_error("Hdf5 file keeps data in other files");
}

void RefuseUnchecked(std::string_view feature) {
  throw std::runtime_error("Hdf5 file has to be written without " + std::string(feature));
}

std::uint64_t Product(std::uint64_t a, std::uint64_t b) {
  std::uint64_t product = 0;
  return __builtin_mul_overflow(a, b, &product) ? kNowhere : product;
}

// Adding to the whole before dividing could overflow, so the remainder counts by itself: 17 in
// pieces of 8 makes 2 + 1 = 3. The piece must not be 0.
std::uint64_t Pieces(std::uint64_t whole, std::uint64_t piece) {
  return whole / piece + (whole % piece > 0 ? 1 : 0);
}

std::size_t WidthOf(std::uint64_t number) {
  // Zero has no bits and would get no bytes, so the least is 1. 255 takes 1 byte; 256 has 9 bits
  // and takes 2.
  return std::max<std::size_t>(Pieces(std::bit_width(number), 8), 1);
}

Bytes Bytes::Take(std::uint64_t size) {
  Require(size <= rest_.size());
  const Bytes taken(rest_.substr(0, size), widths_);
  rest_.remove_prefix(size);
  return taken;
}

std::uint64_t Bytes::Number(std::size_t size) {
  const Bytes bytes = Take(size);
  std::uint64_t number = 0;
  // Fewer than eight bytes leave the upper ones zero.
  std::memcpy(&number, bytes.rest_.data(), std::min(size, sizeof number));
  return number;
}

std::uint64_t Bytes::Address() {
  const std::uint64_t address = Number(widths_.address);
  // With 4 bytes, 0xffffffff is widened to kNowhere. Eight bytes of ones are kNowhere already, and
  // a shift by 64 would be undefined.
  const bool nowhere = widths_.address < 8 && address == (std::uint64_t{1} << 8 * widths_.address) - 1;
  return nowhere ? kNowhere : address;
}

void Bytes::Expect(std::string_view signature) {
  Require(Take(signature.size()).view() == signature);
}

std::size_t Bytes::TextSize() const {
  const std::size_t length = rest_.find('\0');
  Require(length != std::string_view::npos);
  return length + 1;
}

}  // namespace talvo::nn::h5
