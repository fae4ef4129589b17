// Turns the device manager's bursts of reports about audio sessions into one plain fact per program and
// direction: it is active there, or not. Linux has no such reports, since no host can reach the SDK's own
// devices there.
//
//   ISessionEventsHandler handler(dispatcher, delays.debounce,
//                                 [](const AudioSessionDetails& changed, std::size_t active_count) { ... });
//   handler.HandleSessionEvent(report);
//
// The handlers beside this file derive from it, and draw one conclusion each. All of them live on the
// dispatcher's thread, where their callbacks run too, and are destroyed there or after the loop has ended.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <functional>
#include <map>

#include "audio/devices/audio_device_info.h"
#include "common/dispatcher.h"
#include "common/timers.h"

namespace talvo {

class ISessionEventsHandler {
 public:
  // A process has become active or inactive. The count is of the processes that are active in its direction.
  using SessionCallback = std::function<void(const AudioSessionDetails& changed, std::size_t active_count)>;
  using Processes = std::map<int, AudioSessionDetails>;  // by their ids

  ISessionEventsHandler(Dispatcher& dispatcher, std::chrono::milliseconds debounce,
                        SessionCallback callback = nullptr);
  virtual ~ISessionEventsHandler() = default;

  // A session that has expired counts at once; any other report when its process has been quiet for a while.
  void HandleSessionEvent(const AudioSessionDetails& report);
  // Forgets every process. Those that were active are reported as inactive, one after the other.
  void Clear();

  // Any thread may ask.
  std::size_t GetActiveCount(bool is_mic) const { return Side(is_mic).active_count; }

 protected:
  // A process has become active or inactive.
  virtual void OnSessionEvent(const AudioSessionDetails& changed);

  Processes GetActiveProcesses(bool is_mic) const;

 private:
  // One process in one direction. It may have several sessions there, and is active while one of them is.
  struct ProcessSessionHandler {
    explicit ProcessSessionHandler(Dispatcher& dispatcher) : debouncer(dispatcher) {}

    int active_sessions = 0;
    AudioSessionDetails details;  // of the report that made it active
    Debouncer debouncer;
  };

  // The count is that of the processes with active sessions.
  struct Direction {
    std::map<int, ProcessSessionHandler> processes;
    std::atomic<std::size_t> active_count = 0;
  };

  void ProcessEvent(ProcessSessionHandler& process, const AudioSessionDetails& report);
  void HandleExpiredSession(const AudioSessionDetails& report);
  void Forget(Direction& side, int process_id);
  Direction& Side(bool is_mic) { return is_mic ? microphone_ : speaker_; }
  const Direction& Side(bool is_mic) const { return is_mic ? microphone_ : speaker_; }

  Dispatcher& dispatcher_;
  const std::chrono::milliseconds debounce_;
  const SessionCallback callback_;
  Direction microphone_;
  Direction speaker_;
};

}  // namespace talvo
