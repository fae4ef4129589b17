// The schedule of repeating tasks.
#include "utils/tasks/repeating_task.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace talvo_sdk::tasks {
namespace {

std::chrono::milliseconds sound_period(std::chrono::milliseconds period, const Runtime& runtime) {
  if (period > std::chrono::milliseconds::zero()) return std::min(period, Clock::kLongestDelay);
  runtime.warn(fmt::format("RepeatingTask: Period of {} ms is not above zero, using 1 s", period.count()));
  return std::chrono::seconds(1);
}

}  // namespace

RepeatingTask RepeatingTaskBuilder::start(Runtime& runtime,
                                          std::function<void(const std::stop_token&)> body) const {
  const auto step = sound_period(period, runtime);
  const auto first = runtime.clock().now() + (delay_first_run ? step : step.zero());
  return runtime.start(
      [&runtime, &clock = runtime.clock(), step, first, body = std::move(body)](const std::stop_token& stop) {
        // A run may destroy the runtime. The token has fired then, so the loop ends without touching it
        // again.
        for (auto due = first; clock.sleep_until(due, stop); due += step) runtime.guard([&] { body(stop); });
      });
}

}  // namespace talvo_sdk::tasks
