// See file.h.
#include "h5_check/file.h"

#include <algorithm>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace talvo::nn::h5 {
namespace {

constexpr std::string_view kSignature = "\x89HDF\r\n\x1a\n";
constexpr std::uint64_t kWindow = 4096;

}  // namespace

File::File(const std::string& path) : descriptor_(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
  struct stat status {};
  // Otherwise the size stays 0, so FindSuperblock never enters its loop and returns false.
  if (descriptor_ >= 0 && fstat(descriptor_, &status) == 0 && S_ISREG(status.st_mode))
    size_ = static_cast<std::uint64_t>(status.st_size);
}

File::~File() {
  if (descriptor_ >= 0) close(descriptor_);
}

// It stands at the start, or behind a block of the user's own: at 512, 1024, 2048 and so on.
bool File::FindSuperblock() {
  for (std::uint64_t place = 0; place < size_; place = std::max<std::uint64_t>(2 * place, 512)) {
    // Until one is found start_ is 0, so Peek counts from the start of the file. Near the end it
    // returns fewer bytes, which don't match.
    if (Peek(place, kSignature.size()).view() != kSignature) continue;
    start_ = place;
    return true;
  }
  return false;
}

void File::SetWidths(Widths widths) {
  for (const std::size_t width : {widths.address, widths.length})
    Require(width == 2 || width == 4 || width == 8);
  widths_ = widths;
}

void File::EndAt(std::uint64_t address) {
  Require(address <= size());
  size_ = start_ + address;
}

Bytes File::Read(std::uint64_t address, std::uint64_t size) {
  // Empty parts own nothing, so several may share an address.
  Require(size == 0 || owned_.insert(address).second);
  Require(size <= this->size() - owned_size_);
  owned_size_ += size;
  return Copy(address, size);
}

Bytes File::Peek(std::uint64_t address, std::uint64_t most) {
  Require(address <= size());
  return Copy(address, std::min(most, size() - address));
}

Bytes File::Copy(std::uint64_t address, std::uint64_t size) {
  Require(address <= this->size() && size <= this->size() - address);
  const std::uint64_t place = start_ + address;
  if (place < window_start_ || place + size > window_start_ + window_.size()) {
    window_start_ = place / kWindow * kWindow;
    // For 100 bytes at place 5000 the window starts at 4096 and has 904 + 4096 = 5000 bytes, or
    // fewer where the file ends. Adding the distance to the place keeps a part whole that crosses
    // a border.
    window_.resize(std::min(place - window_start_ + std::max(size, kWindow), size_ - window_start_));
    Require(pread(descriptor_, window_.data(), window_.size(), static_cast<off_t>(window_start_)) ==
            static_cast<ssize_t>(window_.size()));
  }
  // The next read from the disk overwrites the window, and Bytes only points to its text. So each
  // part gets a string of its own, in a list that never moves them.
  return Bytes(copies_.emplace_front(window_, place - window_start_, size), widths_);
}

}  // namespace talvo::nn::h5
