// See fractal_heap.h.
#include "h5_check/fractal_heap.h"

#include <algorithm>
#include <bit>

#include "h5_check/checksum.h"
#include "h5_check/trees.h"

namespace talvo::nn::h5 {
namespace {

// HDF5 writes 40 and 65,536 at most. Within these limits none of its sums overflows.
constexpr std::uint64_t kMostOffsetBits = 48;
constexpr std::uint64_t kLargestBlock = 1 << 30;

}  // namespace

FractalHeap::FractalHeap(File& file, std::uint64_t address, std::size_t id_size)
    : file_(file), address_(address) {
  const Widths& widths = file.widths();
  Bytes header = file.Read(address, 22 + 12 * widths.length + 3 * widths.address);
  header.Expect("FRHP");
  header.Take(1);
  Require(header.Number(2) == id_size);
  if (header.Number(2) > 0) RefuseUnchecked("packed heaps");
  header.Take(1);
  largest_object_ = header.Number(4);
  header.Length();
  const std::uint64_t huge_tree = header.Address();
  header.Take(6 * widths.length + widths.address);  // free room and statistics
  // HDF5 would try to delete a tree without objects, fail, and from then on be unable to close the file.
  Require(header.Length() > 0 || huge_tree == kNowhere);
  header.Take(2 * widths.length);
  ReadTable(header);

  const std::size_t place_size = widths.address + widths.length;
  // This test has to agree with the one in TakeHuge, which sees the identifier without its first
  // byte.
  if (huge_tree == kNowhere || place_size < id_size) return;  // or the identifier itself has the place
  for (Bytes record : ReadTree(file, huge_tree, Records::kHugeObjects, place_size + widths.length)) {
    const Bytes place = record.Take(place_size);
    Require(huge_.emplace(record.Length(), place).second);
  }
}

void FractalHeap::ReadTable(Bytes header) {
  width_ = header.Number(2);
  first_size_ = header.Length();
  largest_size_ = header.Length();
  const std::uint64_t offset_bits = header.Number(2);
  Require(std::has_single_bit(width_) && std::has_single_bit(first_size_) &&
          std::has_single_bit(largest_size_));
  Require(first_size_ <= largest_size_ && largest_size_ <= kLargestBlock && offset_bits <= kMostOffsetBits);
  const std::uint64_t whole = std::uint64_t{1} << offset_bits;
  // A block larger than largest_size_ is at least twice as large, so it has room for a full row
  // and RowsOf never returns 0 for it.
  Require(width_ * first_size_ <= std::min(2 * largest_size_, whole));
  offset_width_ = Pieces(offset_bits, 8);
  header.Take(2);
  const std::uint64_t root = header.Address();
  const std::uint64_t rows = header.Number(2);
  Require(rows <= RowsOf(whole));
  if (root == kNowhere) return;
  if (rows == 0) return ReadObjects(root, 0, first_size_);
  ReadRows(root, 0, rows);
}

// Returns what follows the header.
Bytes FractalHeap::ReadBlock(std::uint64_t address, std::string_view signature, std::uint64_t offset,
                             std::uint64_t size) {
  Bytes block = file_.Read(address, size);
  block.Expect(signature);
  block.Take(1);
  Require(block.Address() == address_ && block.Number(offset_width_) == offset);
  return block;
}

void FractalHeap::ReadObjects(std::uint64_t address, std::uint64_t offset, std::uint64_t size) {
  const Bytes objects = ReadBlock(address, "FHDB", offset, size);
  Require(objects.size() > kChecksumSize);  // there may be one
  // The key is the offset at which the header ends. With addresses of 8 bytes and offsets of 4 the
  // header takes 4 + 1 + 8 + 4 = 17, so a block at 512 gets the key 529.
  blocks_.emplace(offset + size - objects.size(), objects);
  untaken_ += objects.size();
}

void FractalHeap::ReadRows(std::uint64_t address, std::uint64_t offset, std::uint64_t rows) {
  const std::uint64_t size = 5 + offset_width_ + (1 + rows * width_) * file_.widths().address;
  Bytes children = ReadBlock(address, "FHIB", offset, size);
  for (std::uint64_t i = 0; i < rows * width_; ++i) {
    // Rows 0 and 1 shift by 0, row 2 by 1 and row 3 by 2: from 512 that makes 512, 512, 1024 and
    // 2048.
    const std::uint64_t child_size = first_size_ << (std::max<std::uint64_t>(i / width_, 1) - 1);
    const std::uint64_t child = children.Address();
    if (child != kNowhere && child_size <= largest_size_) ReadObjects(child, offset, child_size);
    if (child != kNowhere && child_size > largest_size_) ReadRows(child, offset, RowsOf(child_size));
    // Absent blocks take up their offsets too.
    offset += child_size;
  }
}

// How many rows fill a block of that size. With a width of 4 and a first size of 512, 4096 / 2048
// = 2 has two bits, and two rows of 2048 make 4096. Blocks within it are smaller than the whole,
// so ReadRows comes to an end.
std::uint64_t FractalHeap::RowsOf(std::uint64_t size) const {
  return std::bit_width(size / (width_ * first_size_));
}

Bytes FractalHeap::Take(Bytes id) {
  const std::uint64_t start = id.Number(1);
  switch (start >> 4) {
    case 0:
      return TakeFromBlock(id);
    case 1:
      return TakeHuge(id);
    default:  // so short that it stands in the identifier
      Require(start >> 4 == 2);
      // The lower four bits are the length less one: after 0x23 come 4 bytes.
      return id.Take((start & 0x0f) + 1);
  }
}

Bytes FractalHeap::TakeFromBlock(Bytes id) {
  const std::uint64_t offset = id.Number(offset_width_);
  // The smaller limit sets the width: with blocks up to 65,536 and objects up to 200, 65,535 needs
  // 2 bytes and 200 needs 1, so the size takes 1.
  const std::uint64_t size = id.Number(std::min(WidthOf(largest_size_ - 1), WidthOf(largest_object_)));
  const auto behind = blocks_.upper_bound(offset);
  // The object can only be in the last block that starts at or before the offset, and there may be
  // none.
  Require(behind != blocks_.begin() && size <= untaken_);
  untaken_ -= size;
  // This is a copy, so the block in the map stays whole for the next object. An offset behind its
  // end fails in Take.
  auto [start, block] = *std::prev(behind);
  block.Take(offset - start);
  return block.Take(size);
}

Bytes FractalHeap::TakeHuge(Bytes id) {
  Bytes place = id;
  if (file_.widths().address + file_.widths().length > id.size()) {
    const auto found = huge_.find(id.Number(id.size()));
    Require(found != huge_.end());
    place = found->second;
  }
  // The address stands before the length, and the order in which arguments are evaluated is not
  // fixed, so it is taken in a step of its own.
  const std::uint64_t address = place.Address();
  return file_.Read(address, place.Length());
}

}  // namespace talvo::nn::h5
