// Something that must happen soon on another thread, and that a test waits for:
//
//   support::Event called;
//   service.on_change([&] { called.set(); });
//   EXPECT_TRUE(called.wait());  // false after half a minute
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace support {

class Event {
 public:
  void set() {
    const std::lock_guard lock(mutex_);
    set_ = true;
    changed_.notify_all();
  }

  bool wait() {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(30), [this] { return set_; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool set_ = false;
};

}  // namespace support
