// From the engine half's running totals to the seconds of one report.
#include "endpoint/metrics/raw_metrics_provider.h"

#include "endpoint/metrics/saturating.h"
#include "endpoint/records/events.h"
#include "utils/log/log.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

// Turns running totals per stream and model into whole seconds, each reported once. merge adds the
// rise since the last total to a window's unreported microseconds, prepare_payload marks the whole
// seconds and writes them as an event, and reset_window takes off just what was marked. Usage that
// arrives between those two calls therefore stays for the next report, and so do marked seconds
// when reset_window is left out. One mutex guards the windows, but it isn't held while the JSON is
// written.
const logging::Logger provider_log("talvo_sdk::endpoint", "RawMetricsProvider");

constexpr std::uint64_t kSecondInUs = 1'000'000;

// A stream that has ended is remembered for this many seconds. Should its last total come again, it would
// otherwise be billed a second time.
constexpr std::uint64_t kFinishedWindowLife = 300;

}  // namespace

void RawMetricsPayloadProvider::merge(const std::vector<RawStreamUsage>& batch, bool billed) {
  const std::lock_guard lock(mutex_);
  for (const RawStreamUsage& usage : batch) {
    if (usage.stream_id.empty() || usage.model_type.empty()) {
      provider_log.warn("skipping raw usage with empty streamId/modelType");
      continue;
    }
    UsageWindow& window = windows_[{usage.stream_id, usage.model_type}];
    // The baseline must not sink, or the climb back would be billed twice. After 3.6 s, a total of
    // 1 s adds nothing and a total of 4 s adds 0.4 s. The keys and the end of a refused sample
    // still count.
    if (usage.duration_us < window.last_cumulative_us) {
      provider_log.warn("'{}' cumulative went backward ({} -> {}); ignoring sample, keeping baseline",
                        usage.model_type, window.last_cumulative_us, usage.duration_us);
    } else {
      if (billed) window.accumulated_us += usage.duration_us - window.last_cumulative_us;
      window.last_cumulative_us = usage.duration_us;
    }
    if (!usage.feature_key.empty()) window.feature_key = usage.feature_key;
    if (!usage.parent_feature_key.empty()) window.parent_feature_key = usage.parent_feature_key;
    if (usage.ended) window.ended = true;
  }
  provider_log.trace("Merged raw usage snapshot batch");
  // Without a user no report does this, and with a user of the older account service none ever comes.
  if (!billed) drop_finished_windows(time_utils::current_timestamp(clock_));
}

void RawMetricsPayloadProvider::clear() {
  const std::lock_guard lock(mutex_);
  // The mark goes too, or a reset_window that follows would subtract from 0 and wrap round.
  // last_cumulative_us stays, so the same total adds nothing later.
  for (auto& [key, window] : windows_) window.accumulated_us = window.reported_seconds = 0;
}

RawMetricsPayloadProvider::Payload RawMetricsPayloadProvider::prepare_payload(
    const std::optional<GroupSettings>& settings, std::uint64_t now) {
  if (!settings) {
    return fail({EndpointError::SerializationError, "Missing group settings for SDK usage metrics"});
  }
  std::vector<RawMetric> metrics = whole_seconds(now);
  if (metrics.empty()) return std::nullopt;
  const auto event = SdkEndpointMetricsEvent::create(clock_, *settings, sdk_, std::move(metrics));
  if (!event) return fail(event.error());
  std::string body = json::write(*event);
  provider_log.debug("Prepared SDK usage payload (body): {}", body);
  return body;
}

std::vector<RawMetric> RawMetricsPayloadProvider::whole_seconds(std::uint64_t now) {
  const std::lock_guard lock(mutex_);
  drop_finished_windows(now);
  std::vector<RawMetric> metrics;
  for (auto& [key, window] : windows_) {
    // Replaces the mark of a payload that was not accepted. From 2,500,000 us it takes 2, and the
    // half second waits.
    window.reported_seconds = window.accumulated_us / kSecondInUs;
    if (window.reported_seconds == 0) continue;
    metrics.push_back({key.first, window.feature_key, window.parent_feature_key, window.reported_seconds});
  }
  return metrics;
}

void RawMetricsPayloadProvider::reset_window(std::uint64_t now) {
  const std::lock_guard lock(mutex_);
  for (auto& [key, window] : windows_) {
    window.accumulated_us -= std::exchange(window.reported_seconds, 0) * kSecondInUs;
  }
  drop_finished_windows(now);
}

// With the mutex held.
void RawMetricsPayloadProvider::drop_finished_windows(std::uint64_t now) {
  for (auto& [key, window] : windows_) {
    const bool finished = window.ended && window.accumulated_us < kSecondInUs;
    // Keeps the time at which the window was first found finished, and drops it once a whole
    // second is waiting again.
    window.idle_since = finished ? std::optional(window.idle_since.value_or(now)) : std::nullopt;
  }
  std::erase_if(windows_, [now](const auto& entry) {
    // An unfinished window has age 0 and stays. One finished at 2000 stays at 2299 and goes at
    // 2300.
    return saturating_sub(now, entry.second.idle_since.value_or(now)) >= kFinishedWindowLife;
  });
}

}  // namespace talvo_sdk::endpoint
