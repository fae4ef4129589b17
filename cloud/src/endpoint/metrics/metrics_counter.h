// Reports to "/api/v1/events/counter" how long the user was logged in, and each device and feature was on.
// It knows the endpoint's state only from the updates that it is given.
//
// `start`, `stop` and `set_interval` are called one at a time. Everything else may be called at any moment.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>

#include "endpoint/error/endpoint_error.h"
#include "endpoint/events/event_channel.h"
#include "endpoint/metrics/metrics_window.h"
#include "endpoint/records/group_settings.h"
#include "utils/tasks/repeating_task.h"

namespace talvo_sdk::endpoint {

class MetricsCounter {
 public:
  MetricsCounter(const ProducerSetup& setup, std::shared_ptr<const TokenSlot> token);
  ~MetricsCounter();

  // Also starts the telemetry service, if it doesn't run yet.
  void set_group_settings(const GroupSettings& settings);
  void update_latest_state(const StateUpdate& update);

  // Queues a report at once and then one each period. What was on during the pause before isn't counted.
  void start();
  // Waits for a report that is being queued, and makes none.
  void stop();
  void set_interval(std::chrono::seconds interval);

  // Posts a report now, for up to five seconds. The figures of one that is neither delivered nor stored go into the
  // next.
  Result send_metrics_event_and_reset();
  // Forgets what hasn't been reported.
  void clear();

  void stop_telemetry_worker(tasks::Clock::Time deadline);
  void restart_telemetry_worker();

 private:
  struct ClosedWindow {
    MetricsData totals;
    std::optional<GroupSettings> settings;
  };

  void start_task();
  void periodic_send_task();
  ClosedWindow close_window();
  Result report(bool synchronous);
  Result send_metrics_event(const ClosedWindow& window, bool synchronous);

  tasks::Runtime& runtime_;
  EventChannel channel_;

  std::mutex mutex_;  // guards the window and the settings
  MetricsWindow window_;
  std::optional<GroupSettings> group_settings_;

  std::chrono::seconds interval_{60};
  tasks::RepeatingTask task_;
};

}  // namespace talvo_sdk::endpoint
