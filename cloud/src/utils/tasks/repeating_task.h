// A task that does the same thing again and again: heartbeats, reports.
//
//   heartbeat_ = RepeatingTaskBuilder{.period = 120s, .delay_first_run = true}.start(
//       runtime, [client](const std::stop_token& stop) { client->heartbeat(stop); });
//
// The runs fall due at whole periods from the call of `start`, on the steady time. They never overlap: those
// that fell due during a long run follow it at once, one after another, until the schedule has caught up;
// none is dropped.
//
// Once the token has fired there is no further run, and a run in progress ends without doing anything that
// others could see. A run that ends by an exception costs a warning; the next ones still come.
#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

#include "utils/tasks/runtime.h"

namespace talvo_sdk::tasks {

// The task lives as long as its handle.
using RepeatingTask = Task;

struct RepeatingTaskBuilder {
  // A period that isn't above zero counts as one second, with a warning.
  std::chrono::milliseconds period;
  // Whether the first run waits one period. Otherwise it comes at once.
  bool delay_first_run = false;

  [[nodiscard]] RepeatingTask start(Runtime& runtime, std::function<void(const std::stop_token&)> body) const;
};

}  // namespace talvo_sdk::tasks
