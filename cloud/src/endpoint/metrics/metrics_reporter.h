// Sends a provider's figures every period, whatever they are. Each is reported once: the provider forgets them
// only when their event is stored or delivered, and one such send runs at a time.
//
// Any thread may call any operation.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "endpoint/events/event_channel.h"
#include "endpoint/metrics/payload_provider.h"
#include "utils/log/log.h"
#include "utils/tasks/repeating_task.h"

namespace talvo_sdk::endpoint {

class MetricsReporter {
 public:
  // The name is for the log. The provider outlives the reporter.
  MetricsReporter(const ProducerSetup& setup, std::string_view name, const EventRoute& route,
                  types::enums::TelemetryEventType event_type, MetricsPayloadProviderTrait& provider);
  ~MetricsReporter();

  // Also starts the telemetry service, if it doesn't run yet.
  void set_group_settings(const GroupSettings& settings);
  void set_bearer_token(const auth_token::JwtToken& token);

  // The first report comes a period after the start, or after a change of the period.
  void start();
  void set_interval(std::chrono::seconds interval);
  // Waits for a periodic report that is under way. `flush_now`: then posts what is left, for up to five seconds.
  void stop(bool flush_now);

  // An event that the provider has no part in.
  Result send_prebuilt_json(std::string body, bool synchronous);

 private:
  class Turn;

  void start_task();
  void end_task();
  void periodic_send_task(const std::stop_token& stop);
  Result send(bool synchronous, const std::stop_token& stop);

  tasks::Runtime& runtime_;
  const std::string tag_;
  const logging::Logger log_{"talvo_sdk::endpoint", tag_};
  const types::enums::TelemetryEventType event_type_;
  MetricsPayloadProviderTrait& provider_;
  const std::shared_ptr<TokenSlot> token_ = std::make_shared<TokenSlot>();
  EventChannel channel_;

  std::mutex mutex_;  // guards what follows; never held during a send or a wait for the task
  std::optional<GroupSettings> group_settings_;
  std::chrono::seconds interval_{60};
  tasks::RepeatingTask task_;
  bool sending_ = false;
  std::condition_variable_any send_ended_;
};

}  // namespace talvo_sdk::endpoint
