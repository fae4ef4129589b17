// Holds each turn of a call until it can be redacted with the turns around it, of both directions: that
// "smith" is a name may show only in the question before it, or in the answer after it.
//
// One turn is held, and those after it wait. A cycle redacts the held turn, hands it back and holds the
// earliest of the others. It runs as soon as another turn is waiting and the call has ten words; it is forced
// when nobody has begun to speak for a while, when there is no room for a turn, and when a call is over.
//
// Any thread may use the context. A cycle runs, and its turn leaves, on the thread that causes it or on the
// context's timer; cycles never overlap.
#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <tuple>
#include <vector>

#include "common/threads.h"
#include "pipeline/graph/frames.h"
#include "pipeline/records/qsi_timing.h"
#include "pipeline/stages/model_manager.h"
#include "pipeline/stages/pii_window.h"

namespace talvo::pipeline {

class PiiContext {
 public:
  // A turn, and the way back to the stage that brought it. One of the two functions is called, once.
  struct PendingEntry {
    TextFrame frame_;
    bool outbound_ = false;
    std::function<void(TextFrame&& redacted, const std::string& unredacted)> emit_;
    std::function<void()> on_cleared_;
  };

  // No cycle begins once `abandoned` is requested.
  explicit PiiContext(SharedModel<nn::IPIIRedaction> model, const QsiTiming& timing = {},
                      std::stop_token abandoned = {});
  // What is still held is lost.
  ~PiiContext();
  PiiContext(const PiiContext&) = delete;
  PiiContext& operator=(const PiiContext&) = delete;

  // Waits for cycles only to make room: for those of another call's turns, or of a full queue.
  void Queue(PendingEntry entry);
  // Runs the cycles that need no force, unless another thread is running one.
  void RunDueCycles();
  // Forces one cycle. False when nothing is held, or another thread is running one.
  bool TryForceCycle();

  // Somebody has begun to speak, so a turn is on its way.
  void NoteSpeechStart();
  // Drops all that is known of this call; of all calls for an empty tag. A running cycle still ends as usual.
  void Clear(const std::string& tag);
  // For good, and before the stages go whose turns may still be held. From one thread.
  void StopTimer();

 private:
  struct Turn {
    // Turns are held in the order of their start times, the agent's first when these are equal.
    auto Rank() const { return std::tuple(entry_.frame_.start_time_, !entry_.outbound_, number_); }

    PendingEntry entry_;
    std::uint64_t number_ = 0;                // in the order of arrival
    std::optional<std::string> provisional_;  // its redaction as the future of an earlier turn
  };
  struct ContextEntry {
    std::string tag_;
    std::string text_;
    SystemTime start_time_;
  };
  struct Cycle {
    Turn turn_;
    PiiWindow window_;
    std::vector<std::uint64_t> future_numbers_;  // of the turns in the window's future
    SteadyTime hold_start_;
  };

  bool TryQueue(PendingEntry& entry);

  // With cycle_mutex_.
  bool RunCycle(bool force);
  std::optional<Cycle> BeginCycle(bool force);
  void EndCycle(const Cycle& cycle, std::vector<std::string> provisional);

  // With state_mutex_.
  std::size_t FutureWords() const;
  std::vector<const ContextEntry*> PastOf(const std::string& tag) const;
  std::vector<std::string> BuildContext(const std::string& tag, std::size_t other_words) const;
  std::vector<Turn*> CollectFutureEntryPtrs();
  void HoldEarliestFuture();

  void TimerLoop();
  void ForceCycleIfOverdue();

  const SharedModel<nn::IPIIRedaction> model_;
  const QsiTiming timing_;
  const std::stop_token abandoned_;

  std::mutex cycle_mutex_;  // held for whole cycles, and taken before state_mutex_

  // The held turn and all that wait are of one call. Turns wait only behind a held one, or behind one that a
  // cycle has taken away to redact. Queues are indexed by whether their direction is outbound.
  std::mutex state_mutex_;
  std::array<std::deque<ContextEntry>, 2> past_;
  std::optional<Turn> current_;
  std::optional<std::string> tag_in_cycle_;
  std::array<std::deque<Turn>, 2> future_;
  std::uint64_t turns_queued_ = 0;
  SteadyTime hold_start_;
  SteadyTime last_vad_start_;

  std::mutex timer_mutex_;
  std::condition_variable timer_cv_;
  bool stop_ = false;
  std::optional<Thread> timer_thread_;
};

}  // namespace talvo::pipeline
