// A locked queue with three kinds of waits: for a message, for room and for the loop.
#include "messaging/queue.h"

namespace talvo_sdk::messaging {

bool Queue::post(Messages message) {
  const std::lock_guard lock(mutex_);
  if (closed_) return false;
  add(std::move(message));
  return true;
}

void Queue::wait_until_handled(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  handled_.wait(lock, stop, [this, last = added_count_] { return closed_ || handled_count_ >= last; });
}

bool Queue::try_post(Messages& message) {
  const std::lock_guard lock(mutex_);
  if (closed_ || !has_room()) return false;
  add(std::move(message));
  return true;
}

bool Queue::post_when_free(Messages message) {
  std::unique_lock lock(mutex_);
  freed_.wait(lock, [this] { return closed_ || has_room(); });
  if (closed_) return false;
  add(std::move(message));
  return true;
}

std::size_t Queue::free_slots() const {
  const std::lock_guard lock(mutex_);
  return has_room() ? kCapacity - messages_.size() : 0;
}

bool Queue::is_closed() const {
  const std::lock_guard lock(mutex_);
  return closed_;
}

void Queue::end() {
  const std::lock_guard lock(mutex_);
  ending_ = true;
  added_.notify_one();
}

std::optional<Messages> Queue::next(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  handled_count_ = added_count_ - messages_.size();  // the loop is back from the last one
  handled_.notify_all();
  added_.wait(lock, stop, [this] { return !messages_.empty() || ending_; });
  if (stop.stop_requested()) return std::nullopt;
  if (messages_.empty()) return Messages::Shutdown();
  Messages message = std::move(messages_.front());
  messages_.pop_front();
  if (has_room()) freed_.notify_one();
  return message;
}

void Queue::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  messages_.clear();
  freed_.notify_all();
  handled_.notify_all();
}

void Queue::add(Messages message) {
  messages_.push_back(std::move(message));
  ++added_count_;
  added_.notify_one();
}

}  // namespace talvo_sdk::messaging
