// What a callback was given, in order, for a test that waits for it:
//
//   support::Received<int> numbers;
//   service.on_number([&](int number) { numbers.Add(number); });
//   EXPECT_THAT(numbers.Await(2), ElementsAre(1, 2));  // whatever has come after half a minute
//   EXPECT_TRUE(numbers.AwaitValue(7));
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>
#include <vector>

namespace support {

template <typename T>
class Received {
 public:
  void Add(T value) {
    const std::lock_guard lock(mutex_);
    values_.push_back(std::move(value));
    changed_.notify_all();
  }

  // Everything so far, as soon as it is `count` values or more.
  std::vector<T> Await(std::size_t count) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::seconds(30), [&] { return values_.size() >= count; });
    return values_;
  }

  // False when the value has come fewer times after half a minute.
  bool AwaitValue(const T& value, int times = 1) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(30),
                             [&] { return std::ranges::count(values_, value) >= times; });
  }

  std::vector<T> All() { return Await(0); }

  void Clear() {
    const std::lock_guard lock(mutex_);
    values_.clear();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<T> values_;
};

}  // namespace support
