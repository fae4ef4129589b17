// Counts what code on an audio thread must not do:
//
//   const support::ThreadCost cost;
//   processor.ProcessFrame(frame);
//   EXPECT_EQ(cost.Allocations(), 0);
//   EXPECT_EQ(cost.Waits(), 0);
//
// Both count the calling thread alone. A program that uses this, and therefore links tests_support, gets an
// operator new that counts.
#pragma once

#include <sys/resource.h>

namespace support {

extern thread_local long allocations_on_this_thread;

class ThreadCost {
 public:
  long Allocations() const { return allocations_on_this_thread - allocations_; }
  // How often the thread gave up its processor because it had to wait for something, such as a lock.
  long Waits() const { return WaitsSoFar() - waits_; }

 private:
  static long WaitsSoFar() {
    rusage usage{};
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_nvcsw;
  }

  const long allocations_ = allocations_on_this_thread;
  const long waits_ = WaitsSoFar();
};

}  // namespace support
