// The sound that the customer is billed for. The engine half tells how much of each stream each model has
// processed since the stream began; this reports what has been added, in whole seconds, each second once.
//
// Any thread may use it. It touches only memory.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "endpoint/metrics/payload_provider.h"
#include "endpoint/records/counters.h"
#include "endpoint/records/raw_usage.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::endpoint {

class RawMetricsPayloadProvider final : public MetricsPayloadProviderTrait {
 public:
  RawMetricsPayloadProvider(const tasks::Clock& clock, SdkInfo sdk) : clock_(clock), sdk_(std::move(sdk)) {}

  void add_raw_usage(const std::vector<RawStreamUsage>& batch) { merge(batch, true); }
  // For sound that is nobody's: it is never reported, nor taken for new when the next totals come.
  void skip_raw_usage(const std::vector<RawStreamUsage>& batch) { merge(batch, false); }
  // Does the same to all that hasn't been reported yet.
  void clear();

  Payload prepare_payload(const std::optional<GroupSettings>& settings, std::uint64_t now) override;
  void reset_window(std::uint64_t now) override;

 private:
  struct UsageWindow {
    std::string feature_key;
    std::string parent_feature_key;
    std::uint64_t last_cumulative_us = 0;  // the highest total so far
    std::uint64_t accumulated_us = 0;      // the part of it that is still to be reported
    std::uint64_t reported_seconds = 0;    // the part of that which the last payload holds
    bool ended = false;
    std::optional<std::uint64_t> idle_since;  // since when it has ended and has no whole second left
  };

  void merge(const std::vector<RawStreamUsage>& batch, bool billed);
  std::vector<RawMetric> whole_seconds(std::uint64_t now);
  void drop_finished_windows(std::uint64_t now);

  const tasks::Clock& clock_;
  const SdkInfo sdk_;

  std::mutex mutex_;
  std::map<std::pair<std::string, std::string>, UsageWindow> windows_;  // by stream and model type
};

}  // namespace talvo_sdk::endpoint
