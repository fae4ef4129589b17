// Lets memory run out during a call. Replaces operator new, so only one file of a test program includes it.
//
//   for (int left = 0; ; ++left) {
//     const MemoryShortage shortage(left);
//     call();
//     if (!shortage.felt()) break;  // enough for all of it
//   }
//
// Only the calling thread and the SDK's own feel it: tests go on, and so do their servers.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdlib>
#include <limits>
#include <new>
#include <string_view>

namespace support {

class MemoryShortage {
 public:
  static constexpr long kLasting = std::numeric_limits<int>::max();

  // The first `left` allocations succeed, the next `failures` don't, and then there is memory again.
  explicit MemoryShortage(long left, long failures = kLasting) {
    first_failure = left;
    end = left + failures;
    made = 0;
    caller = pthread_self();
    lasts = true;
  }
  ~MemoryShortage() { lasts = false; }
  MemoryShortage(const MemoryShortage&) = delete;
  MemoryShortage& operator=(const MemoryShortage&) = delete;

  bool felt() const { return made > first_failure; }

  static bool hits_this_allocation() {
    if (!lasts || !is_victim()) return false;
    const long number = made++;
    return number >= first_failure && number < end;
  }

 private:
  static bool is_victim() {
    char name[16] = "";
    return pthread_equal(pthread_self(), caller) ||
           (pthread_getname_np(pthread_self(), name, sizeof name) == 0 &&
            std::string_view(name).starts_with("TalvoSdk"));
  }

  static inline std::atomic<bool> lasts = false;
  static inline std::atomic<long> made = 0, first_failure = 0, end = 0;
  static inline std::atomic<pthread_t> caller = 0;
};

}  // namespace support

// Inlined, these would look to the compiler as if they didn't belong together.
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return support::MemoryShortage::hits_this_allocation() ? nullptr : std::malloc(size == 0 ? 1 : size);
}
[[gnu::noinline]] void* operator new(std::size_t size) {
  void* const memory = operator new(size, std::nothrow);
  return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}
