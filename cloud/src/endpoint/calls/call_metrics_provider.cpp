// Ten stopwatches, and the event that is made from them.
#include "endpoint/calls/call_metrics_provider.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "endpoint/records/events.h"
#include "utils/log/log.h"

namespace talvo_sdk::endpoint {
namespace {

const logging::Logger provider_log("talvo_sdk::endpoint", "CallMetricsProvider");
const logging::Logger item_log("talvo_sdk::endpoint", "MetricItem");

struct NamedCounter {
  std::string_view name;
  CallCounter counter;
};

constexpr NamedCounter kCounters[] = {
    {"call_duration", &CallMetricsData::call_duration},
    {"agent_talk_duration", &CallMetricsData::agent_talk_duration},
    {"customer_talk_duration", &CallMetricsData::customer_talk_duration},
    {"at_engaged_duration", &CallMetricsData::at_engaged_duration},
    {"nc_engaged_duration", &CallMetricsData::nc_engaged_duration},
    {"inbound_nc_engaged_duration", &CallMetricsData::inbound_nc_engaged_duration},
    {"se_engaged_duration", &CallMetricsData::se_engaged_duration},
    {"inbound_se_engaged_duration", &CallMetricsData::inbound_se_engaged_duration},
    {"lt_engaged_duration", &CallMetricsData::lt_engaged_duration},
    {"inbound_lt_engaged_duration", &CallMetricsData::inbound_lt_engaged_duration},
};

std::size_t item_of(CallCounter counter) {
  return std::ranges::find(kCounters, counter, &NamedCounter::counter) - std::begin(kCounters);
}

}  // namespace

CallMetricsPayloadProvider::CallMetricsPayloadProvider(const tasks::Clock& clock,
                                                       std::function<std::optional<Call>()> active_call)
    : clock_(clock), active_call_(std::move(active_call)) {
  static_assert(std::size(kCounters) == kItems);
}

// ---- Counting

void CallMetricsPayloadProvider::update_metric(CallCounter counter, bool on, std::uint64_t timestamp) {
  const std::size_t item = item_of(counter);
  const std::string_view name = kCounters[item].name;
  const std::lock_guard lock(mutex_);
  if (items_[item].update(on, timestamp)) {
    item_log.info("name: {}, updating metric: {}, timestamp: {}", name, on, timestamp);
  } else {
    item_log.trace("name: {}, ignoring redundant update: {}, timestamp: {}", name, on, timestamp);
  }
}

void CallMetricsPayloadProvider::add(CallCounter counter, std::uint64_t seconds) {
  const std::lock_guard lock(mutex_);
  items_[item_of(counter)].add(seconds);
}

void CallMetricsPayloadProvider::begin_window(std::uint64_t second) {
  const std::lock_guard lock(mutex_);
  for (MetricItem& item : items_) item.begin_window(second);
  reported_ = {};
}

CallMetricsData CallMetricsPayloadProvider::get_current_metrics(std::uint64_t now) {
  const std::lock_guard lock(mutex_);
  return read_items(now);
}

// With the mutex held.
CallMetricsData CallMetricsPayloadProvider::read_items(std::uint64_t now) {
  CallMetricsData metrics;
  for (std::size_t item = 0; item < kItems; ++item) metrics.*kCounters[item].counter = items_[item].read(now);
  return metrics;
}

// ---- Reporting

Expected<std::string, EndpointError> CallMetricsPayloadProvider::prepare_payload_data(
    const GroupSettings& settings, const CallMetricsData& metrics, const Call& call) const {
  const auto event = EndpointCallCountersEvent::create(clock_, settings, metrics, call.id, call.start_time);
  if (!event) return fail(event.error());
  return json::write(*event);
}

CallMetricsPayloadProvider::Payload CallMetricsPayloadProvider::prepare_payload(
    const std::optional<GroupSettings>& settings, std::uint64_t now) {
  if (!settings) return fail({EndpointError::SerializationError, "Missing group settings for call counters"});
  std::unique_lock lock(mutex_);
  const CallMetricsData metrics = reported_ = read_items(now);
  lock.unlock();
  if (provider_log.passes(logging::Level::Debug))
    provider_log.debug("Payload input: {}", json::debug(metrics));

  const std::optional<Call> call = active_call_();
  if (!call) return std::nullopt;
  auto body = prepare_payload_data(*settings, metrics, *call);
  if (!body) return fail(body.error());
  provider_log.debug("Call counter prepared payload (body): {}", *body);
  return std::move(*body);
}

void CallMetricsPayloadProvider::reset_window(std::uint64_t now) {
  const std::lock_guard lock(mutex_);
  for (std::size_t item = 0; item < kItems; ++item)
    items_[item].take_off(reported_.*kCounters[item].counter, now);
  reported_ = {};
}

}  // namespace talvo_sdk::endpoint
