// The counters of the call that goes on. Each report holds the seconds since the one before, so the reports of
// a call add up to its totals. Times are seconds since 1970.
//
// The counters also run between calls; what a call counts is decided by `begin_window` at its start.
// Any thread may use it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "endpoint/metrics/metric_item.h"
#include "endpoint/metrics/payload_provider.h"
#include "endpoint/records/counters.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::endpoint {

struct Call {
  std::string id;
  std::string start_time;  // as the engine half has told it
};

using CallCounter = std::uint64_t CallMetricsData::*;

class CallMetricsPayloadProvider final : public MetricsPayloadProviderTrait {
 public:
  // The function is called without a lock of the provider.
  CallMetricsPayloadProvider(const tasks::Clock& clock, std::function<std::optional<Call>()> active_call);

  void update_metric(CallCounter counter, bool on, std::uint64_t timestamp);
  void add(CallCounter counter, std::uint64_t seconds);
  // All counters are 0 at that second, and those that are on run from there.
  void begin_window(std::uint64_t second);
  CallMetricsData get_current_metrics(std::uint64_t now);

  // The body of an event with these figures.
  Expected<std::string, EndpointError> prepare_payload_data(const GroupSettings& settings,
                                                            const CallMetricsData& metrics,
                                                            const Call& call) const;

  // None between calls.
  Payload prepare_payload(const std::optional<GroupSettings>& settings, std::uint64_t now) override;
  void reset_window(std::uint64_t now) override;

 private:
  static constexpr std::size_t kItems = 10;

  CallMetricsData read_items(std::uint64_t now);

  const tasks::Clock& clock_;
  const std::function<std::optional<Call>()> active_call_;

  std::mutex mutex_;
  std::array<MetricItem, kItems> items_;
  CallMetricsData reported_;  // what the last payload holds
};

}  // namespace talvo_sdk::endpoint
