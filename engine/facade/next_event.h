// Lets callers wait for the next event of a kind, whoever causes it:
//
//   const std::optional<FeedbackEventData> sent = feedbacks.After([&] { cloud.submit_feedback(...); });
//
// and on the thread that hears of it:
//
//   feedbacks.Deliver(event);
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace talvo {

template <typename Event>
class NextEvent {
 public:
  // The first event after the call of `start`, or what that returns, if anything: then there is nothing to
  // wait for. None when End() comes first.
  template <typename Start>
  std::optional<Event> After(const Start& start) {
    const auto answer = std::make_shared<std::optional<Event>>();
    {
      const std::lock_guard lock(mutex_);
      waiting_.push_back(answer);
    }
    std::optional<Event> at_once = start();
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return at_once || *answer || ended_; });
    std::erase(waiting_, answer);
    return at_once ? std::move(at_once) : std::move(*answer);
  }

  void Deliver(const Event& event) {
    const std::lock_guard lock(mutex_);
    for (const auto& answer : waiting_) *answer = event;
    waiting_.clear();
    changed_.notify_all();
  }

  // Everyone who waits gets an empty event. Needs no memory.
  void GiveUp() {
    const std::lock_guard lock(mutex_);
    for (const auto& answer : waiting_) answer->emplace();
    waiting_.clear();
    changed_.notify_all();
  }

  // Nobody waits from now on.
  void End() {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::shared_ptr<std::optional<Event>>> waiting_;
  bool ended_ = false;
};

}  // namespace talvo
