// The buffers that the operators of one graph share, aligned for vector instructions. Operators return their
// results in vectors of their own, so the buffers have no size yet and take no memory.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <vector>

namespace talvo::nn {

class AllocationPool {
 public:
  AllocationPool() {
    buffers_.reserve(kFirstBuffers);
    while (count_ < kFirstBuffers) Add();
  }
  ~AllocationPool() {
    for (void* const buffer : buffers_) std::free(buffer);
  }
  AllocationPool(const AllocationPool&) = delete;
  AllocationPool& operator=(const AllocationPool&) = delete;

 private:
  static constexpr std::uint64_t kFirstBuffers = 6;
  static constexpr std::size_t kAlignment = 128;

  void Add() {
    buffers_.push_back(buffer_size_ > 0 ? std::aligned_alloc(kAlignment, buffer_size_) : nullptr);
    ++count_;
  }

  std::vector<void*> buffers_;
  std::uint64_t count_ = 0;
  std::uint64_t buffer_size_ = 0;
};

}  // namespace talvo::nn
