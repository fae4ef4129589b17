// See network_bytes.h.
#include "runtime/network_bytes.h"

#include <cstdint>
#include <new>

#include <sys/mman.h>

namespace talvo::nn {
namespace {

constexpr std::size_t kLargePage = 2 << 20;

std::size_t RoundUp(std::size_t number) {
  return (number + kLargePage - 1) / kLargePage * kLargePage;
}

}  // namespace

void NetworkBytes::Unmap::operator()(char* mapping) const {
  munmap(mapping, length);
}

NetworkBytes::NetworkBytes(std::size_t size) : size_(size) {
  const bool large = size > kLargePage / 2;
  const std::size_t length =
      large ? RoundUp(size) + kLargePage : size;  // room to begin where a large page can
  void* const mapping = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapping == MAP_FAILED) throw std::bad_alloc();
  data_ = static_cast<char*>(mapping);
  mapping_ = {data_, Unmap{length}};
  if (!large) return;
  const auto address = reinterpret_cast<std::uintptr_t>(mapping);
  data_ += RoundUp(address) - address;
  madvise(data_, RoundUp(size), MADV_HUGEPAGE);  // when the system has none, small ones do
}

}  // namespace talvo::nn
