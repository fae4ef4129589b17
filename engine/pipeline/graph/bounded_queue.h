// A queue that doesn't grow beyond its capacity, for any number of threads.
//
//   BoundedQueue<int> queue(256, DropPolicy::DropOldest);
//   queue.Enqueue(1);
//   while (const std::optional<int> item = queue.TryDequeue()) ...
#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

namespace talvo::pipeline {

// What a full queue does with another item.
enum class DropPolicy { DropOldest = 0, RejectNewest = 1, Block = 2 };

template <typename T>
class BoundedQueue {
 public:
  // Gets the item that was discarded, and how many that makes. It may use the queue.
  using OnDrop = std::function<void(const T& item, std::uint64_t dropped)>;
  // DropOldest discards such an item only when there is no other.
  using IsPrecious = std::function<bool(const T& item)>;

  BoundedQueue(std::size_t capacity, DropPolicy policy, OnDrop on_drop = nullptr,
               IsPrecious is_precious = nullptr)
      : capacity_(capacity),
        policy_(policy),
        on_drop_(std::move(on_drop)),
        is_precious_(std::move(is_precious)) {}

  // Whether the item was added. `stop` ends the wait of the policy Block.
  bool Enqueue(T item, const std::stop_token& stop = {}) {
    std::unique_lock lock(mutex_);
    if (policy_ == DropPolicy::Block) {
      not_full_.wait(lock, stop, [this] { return HasRoom(); });
      if (stop.stop_requested()) return false;
    }
    if (HasRoom() || (policy_ == DropPolicy::DropOldest && items_.empty())) {
      items_.push_back(std::move(item));
      return true;
    }
    const bool added = policy_ == DropPolicy::DropOldest;
    const T discarded = added ? ReplaceOldest(std::move(item)) : std::move(item);
    const std::uint64_t dropped = ++dropped_;
    lock.unlock();
    if (on_drop_) on_drop_(discarded, dropped);
    return added;
  }

  // Never waits.
  std::optional<T> TryDequeue() {
    const std::lock_guard lock(mutex_);
    if (items_.empty()) return std::nullopt;
    std::optional<T> item = std::move(items_.front());
    items_.pop_front();
    not_full_.notify_one();
    return item;
  }

 private:
  bool HasRoom() const { return items_.size() < capacity_; }

  T ReplaceOldest(T item) {
    auto oldest = is_precious_ ? std::ranges::find_if_not(items_, std::cref(is_precious_)) : items_.begin();
    if (oldest == items_.end()) oldest = items_.begin();
    T discarded = std::move(*oldest);
    items_.erase(oldest);
    items_.push_back(std::move(item));
    return discarded;
  }

  const std::size_t capacity_;
  const DropPolicy policy_;
  const OnDrop on_drop_;
  const IsPrecious is_precious_;

  std::mutex mutex_;  // guards the items and the count
  std::condition_variable_any not_full_;
  std::deque<T> items_;
  std::uint64_t dropped_ = 0;
};

}  // namespace talvo::pipeline
