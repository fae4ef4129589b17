// Where newer files keep the links of a large group, or the attributes of an object that has many. A tree
// (trees.h) has the identifier of each. The format's description has it under "Fractal Heap".
#pragma once

#include <cstdint>
#include <map>

#include "h5_check/file.h"

namespace talvo::nn::h5 {

class FractalHeap {
 public:
  // Reads and checks all its blocks. The identifiers have to be of that size.
  FractalHeap(File& file, std::uint64_t address, std::size_t id_size);

  // The object of that identifier. All that are taken together may be no more than the heap holds.
  Bytes Take(Bytes id);

 private:
  void ReadTable(Bytes header);
  Bytes ReadBlock(std::uint64_t address, std::string_view signature, std::uint64_t offset,
                  std::uint64_t size);
  void ReadObjects(std::uint64_t address, std::uint64_t offset, std::uint64_t size);
  void ReadRows(std::uint64_t address, std::uint64_t offset, std::uint64_t rows);
  std::uint64_t RowsOf(std::uint64_t size) const;
  Bytes TakeFromBlock(Bytes id);
  Bytes TakeHuge(Bytes id);

  // The heap is one run of offsets, cut into rows of `width_` blocks. Those of the first two rows have
  // `first_size_`, and then each row has twice the size of the one before. Blocks up to `largest_size_` hold
  // objects; larger ones are rows of blocks again.
  File& file_;
  const std::uint64_t address_;
  std::uint64_t width_ = 0;
  std::uint64_t first_size_ = 0;
  std::uint64_t largest_size_ = 0;
  std::uint64_t largest_object_ = 0;
  std::size_t offset_width_ = 0;
  std::map<std::uint64_t, Bytes> blocks_;  // by the offset of what follows their header
  std::uint64_t untaken_ = 0;              // bytes in them
  std::map<std::uint64_t, Bytes> huge_;    // by their number: where the objects are that fit no block
};

}  // namespace talvo::nn::h5
