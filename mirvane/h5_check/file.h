// The file that is being checked.
//
// Every part of it has one owner, or HDF5 takes the one's for the other's. So no part may be read twice, and
// all of them together are no longer than the file. That also bounds the time and memory that a check takes,
// whatever circles the file leads it in.
#pragma once

#include <cstdint>
#include <forward_list>
#include <string>
#include <unordered_set>

#include "h5_check/bytes.h"

namespace talvo::nn::h5 {

class File {
 public:
  // One that can't be opened, or that is no regular file, is empty.
  explicit File(const std::string& path);
  ~File();
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  // Addresses count from the superblock from now on. False when there is none.
  bool FindSuperblock();
  void SetWidths(Widths widths);
  // HDF5 reads nothing behind the end that the superblock names, and goes on with the shorter piece.
  void EndAt(std::uint64_t address);

  const Widths& widths() const { return widths_; }
  std::uint64_t size() const { return size_ - start_; }

  // What these two return lasts as long as the file.
  Bytes Read(std::uint64_t address, std::uint64_t size);
  // At most that many bytes, fewer at the end of the file, without becoming their owner.
  Bytes Peek(std::uint64_t address, std::uint64_t most);

 private:
  Bytes Copy(std::uint64_t address, std::uint64_t size);

  const int descriptor_;
  std::uint64_t size_ = 0;
  std::uint64_t start_ = 0;
  Widths widths_;
  std::string window_;  // structures lie close together, so one read from the disk serves several
  std::uint64_t window_start_ = 0;
  std::forward_list<std::string> copies_;
  std::unordered_set<std::uint64_t> owned_;
  std::uint64_t owned_size_ = 0;
};

}  // namespace talvo::nn::h5
