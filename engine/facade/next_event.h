// Lets a caller wait for the next event of a kind, whoever causes it:
//
//   const std::optional<FeedbackEventData> sent = feedbacks.After([&] { cloud.submit_feedback(...); });
//
// and on the thread that hears of it:
//
//   feedbacks.Deliver(event);
//
// An event doesn't tell which request it answers. So callers take turns, or one would get another's answer.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

namespace talvo {

template <typename Event>
class NextEvent {
 public:
  // The first event after the call of `start`, or what that returns, if anything: then there is nothing to
  // wait for. None when End() comes first.
  template <typename Start>
  std::optional<Event> After(const Start& start) {
    const std::lock_guard turn(turn_);
    {
      const std::lock_guard lock(mutex_);
      if (ended_) return std::nullopt;
      answer_.reset();
    }
    if (std::optional<Event> at_once = start()) return at_once;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return answer_ || ended_; });
    return std::exchange(answer_, std::nullopt);
  }

  void Deliver(const Event& event) {
    const std::lock_guard lock(mutex_);
    if (!answer_) answer_ = event;
    changed_.notify_all();
  }

  // Whoever waits gets an empty event. Needs no memory.
  void GiveUp() {
    const std::lock_guard lock(mutex_);
    if (!answer_) answer_.emplace();
    changed_.notify_all();
  }

  // Nobody waits from now on.
  void End() {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.notify_all();
  }

 private:
  std::mutex turn_;   // held by the caller who waits
  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::optional<Event> answer_;  // the first event since somebody began to wait
  bool ended_ = false;
};

}  // namespace talvo
