// See network_bytes.h.
#include "runtime/network_bytes.h"

#include <cstdint>
#include <cstdlib>
#include <new>

#include <sys/mman.h>

namespace talvo::nn {
namespace {

constexpr std::size_t kLargePage = 2 << 20;
constexpr std::size_t kLargeNetwork = kLargePage / 2;

std::size_t RoundUp(std::size_t number) {
  return (number + kLargePage - 1) / kLargePage * kLargePage;
}

}  // namespace

void NetworkBytes::Free::operator()(void* memory) const {
  if (mapped > 0) {
    munmap(memory, mapped);
  } else {
    std::free(memory);
  }
}

// Not aligned_alloc() for the large ones: it may take them from the host's heap, which would keep the pages.
NetworkBytes::NetworkBytes(std::size_t size) : size_(size) {
  const bool large = size >= kLargeNetwork;
  const std::size_t mapped = large ? RoundUp(size) + kLargePage : 0;  // room to begin where a large page can
  void* const memory = large
                           ? mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)
                           : std::calloc(1, size);
  if (!memory || memory == MAP_FAILED) throw std::bad_alloc();
  memory_ = {memory, Free{mapped}};
  data_ = static_cast<char*>(memory);
  if (!large) return;
  const auto address = reinterpret_cast<std::uintptr_t>(memory);
  data_ += RoundUp(address) - address;
  madvise(data_, RoundUp(size), MADV_HUGEPAGE);  // when the system has none, small ones do
}

}  // namespace talvo::nn
