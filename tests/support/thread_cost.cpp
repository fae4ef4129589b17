// The operator new that counts.
#include "support/thread_cost.h"

#include <cstddef>
#include <cstdlib>
#include <new>

thread_local long support::allocations_on_this_thread = 0;

void* operator new(std::size_t size) {
  ++support::allocations_on_this_thread;
  if (void* memory = std::malloc(size == 0 ? 1 : size)) return memory;
  throw std::bad_alloc();
}
// AddressSanitizer has its own of this form, whose memory the operator delete below must not get.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  ++support::allocations_on_this_thread;
  return std::malloc(size == 0 ? 1 : size);
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}
