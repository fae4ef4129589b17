// Lets an object end while other threads are inside its functions: each of them passes the gate, and the
// object closes it before it goes.
//
//   if (const auto inside = gate.Enter()) ...  // the object stays as long as `inside` does
//
// Who is inside is only counted and holds no lock. So a thread may pass the gate again while it is inside, and
// whatever locks it has, as in a callback.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

namespace talvo {

class Gate {
  struct Leave {
    void operator()(Gate* gate) const {
      const std::lock_guard lock(gate->mutex_);  // also for the signal, after which the gate may go
      if (--gate->inside_ == 0) gate->all_have_left_.notify_all();
    }
  };

 public:
  // Null when the gate is closed.
  std::unique_ptr<Gate, Leave> Enter() {
    const std::lock_guard lock(mutex_);
    if (closed_) return nullptr;
    ++inside_;
    return std::unique_ptr<Gate, Leave>(this);
  }

  // Returns when all have left. Nobody gets in any more.
  void Close() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    all_have_left_.wait(lock, [this] { return inside_ == 0; });
  }

 private:
  std::mutex mutex_;  // guards what follows
  std::condition_variable all_have_left_;
  int inside_ = 0;
  bool closed_ = false;
};

}  // namespace talvo
