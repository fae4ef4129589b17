// Lets an object end while other threads are inside its functions: each of them passes the gate, and the
// object closes it before it goes.
//
//   if (const auto inside = gate.Enter()) ...  // the object stays as long as `inside` does
//
// A thread may pass the gate again while it is inside.
#pragma once

#include <atomic>
#include <shared_mutex>

namespace talvo {

class Gate {
 public:
  // Owns nothing, and thereby is false, when the gate is closed.
  std::shared_lock<std::shared_mutex> Enter() {
    std::shared_lock inside(mutex_);
    if (closed_) inside.unlock();
    return inside;
  }

  // Returns when all have left. Nobody gets in any more.
  void Close() {
    closed_ = true;
    const std::lock_guard all_have_left(mutex_);
  }

 private:
  std::shared_mutex mutex_;  // prefers readers, so that a waiting Close() holds nobody up
  std::atomic<bool> closed_ = false;
};

}  // namespace talvo
