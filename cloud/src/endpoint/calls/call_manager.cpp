// A call's way from active to parked to sent, and what feeds its counters meanwhile.
#include "endpoint/calls/call_manager.h"

#include <algorithm>
#include <utility>

#include "endpoint/state/report.h"
#include "utils/log/log.h"
#include "utils/text/times.h"
#include "utils/text/unicode.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

using types::structs::CallTrackEventData;
using types::structs::TranscriptPublishEventData;

const logging::Logger log("talvo_sdk::endpoint", "CallManager");

// The service has no counter for inbound AT.
constexpr std::pair<Switched, CallCounter> kEngagedCounters[] = {
    {switched<AtEngagedStatusChanged>, &CallMetricsData::at_engaged_duration},
    {switched<NcEngagedStatusChanged>, &CallMetricsData::nc_engaged_duration},
    {switched<InboundNcEngagedStatusChanged>, &CallMetricsData::inbound_nc_engaged_duration},
    {switched<SeEngagedStatusChanged>, &CallMetricsData::se_engaged_duration},
    {switched<InboundSeEngagedStatusChanged>, &CallMetricsData::inbound_se_engaged_duration},
    {switched<LtEngagedStatusChanged>, &CallMetricsData::lt_engaged_duration},
    {switched<InboundLtEngagedStatusChanged>, &CallMetricsData::inbound_lt_engaged_duration},
};

// Null for a speaker who is neither the agent nor the customer.
CallCounter talk_counter(std::string_view speaker) {
  const std::string channel = text::to_lower(speaker);
  if (channel == "outbound") return &CallMetricsData::agent_talk_duration;
  if (channel == "inbound") return &CallMetricsData::customer_talk_duration;
  return nullptr;
}

// None for a text that is no time, which must not count from 1970.
std::optional<std::uint64_t> second_of(std::string_view time) {
  if (!times::parse(time)) return std::nullopt;
  return time_utils::iso8601_to_epoch_secs(time);
}

}  // namespace

CallManager::CallManager(const ProducerSetup& setup)
    : clock_(setup.runtime.clock()),
      provider_(clock_, [this] { return active_call(); }),
      reporter_(setup, "CallMetrics",
                {.path = "/api/v1/events/qsi/counters",
                 .table_name = "endpoint_call_counter_events",
                 .client_name = "call_metrics_reporter"},
                types::enums::TelemetryEventType::EndpointCallCountersEvent, provider_) {}

void CallManager::set_group_settings(const GroupSettings& settings) {
  {
    const std::lock_guard lock(mutex_);
    group_settings_ = settings;
  }
  reporter_.set_group_settings(settings);
}

void CallManager::set_bearer_token(const auth_token::JwtToken& token) {
  reporter_.set_bearer_token(token);
}

void CallManager::set_interval(std::chrono::seconds interval) {
  const std::lock_guard one_event(one_event_);
  reporter_.set_interval(interval);
}

void CallManager::stop() {
  const std::lock_guard one_event(one_event_);
  reporter_.stop(false);
}

// ---- Start and end

Expected<std::optional<CallManager::CallChange>, std::string> CallManager::on_call_track_event(
    std::string_view text) {
  const auto event = read_report<CallTrackEventData>(text, "data");
  if (!event) return Unexpected<std::string>(event.error());

  const std::lock_guard one_event(one_event_);
  const std::optional<Call> active = active_call();
  if (event->end_time.empty()) {
    if (active) return std::nullopt;
    start_call(*event);
    return CallChange{event->call_id, true};
  }
  log.info("Call ended, call_id={}", event->call_id);
  const bool is_parked = active && active->id == event->call_id;
  if (is_parked) end_call(*event);
  return CallChange{event->call_id, false, is_parked && !event->awaits_drain};
}

void CallManager::start_call(const CallTrackEventData& event) {
  log.info("Call started, call_id={}", event.call_id);
  const std::uint64_t start = second_or_now(event.start_time);
  {
    const std::lock_guard lock(mutex_);
    active_call_ = Call{event.call_id, event.start_time};
    provider_.update_metric(&CallMetricsData::call_duration, true, start);
    provider_.begin_window(start);
  }
  reporter_.start();
}

// The reporter stops first, or a report under way would hold the same seconds as the snapshot. The call then
// goes from active to parked in one step, so that an utterance finds it in either place.
void CallManager::end_call(const CallTrackEventData& event) {
  reporter_.stop(false);
  const std::uint64_t end = second_or_now(event.end_time);

  const std::lock_guard lock(mutex_);
  const MetricsSnapshot snapshot{*active_call_, provider_.get_current_metrics(end)};
  if (const auto earlier = find_parked(event.call_id); earlier != pending_final_metrics_.end()) {
    pending_final_metrics_.erase(earlier);
  }
  pending_final_metrics_.push_back(snapshot);
  active_call_.reset();
  provider_.begin_window(end);
  log.info("Inserted metric snapshot for call_id={}, call_start_time_utc={}, metrics={}", snapshot.call.id,
           snapshot.call.start_time, json::debug(snapshot.metrics));
}

std::uint64_t CallManager::second_or_now(std::string_view time) const {
  return second_of(time).value_or(time_utils::current_timestamp(clock_));
}

std::optional<Call> CallManager::active_call() {
  const std::lock_guard lock(mutex_);
  return active_call_;
}

// ---- Counting

void CallManager::on_state_update(const StateUpdate& update) {
  if (log.passes(logging::Level::Debug)) log.debug("on_state_update: {}", debug_text(update));
  for (const auto& [switched_by, counter] : kEngagedCounters) {
    if (const auto on = switched_by(update)) {
      provider_.update_metric(counter, *on, time_utils::current_timestamp(clock_));
    }
  }
}

void CallManager::update_talk_duration(const TranscriptPublishEventData& utterance) {
  const auto start = second_of(utterance.start_time);
  const auto end = second_of(utterance.end_time);
  const std::uint64_t seconds = start && end && *end > *start ? *end - *start : 1;
  const CallCounter counter = talk_counter(utterance.speaker);

  const std::lock_guard lock(mutex_);
  log.info("Updating talk duration for curr={}, call_id={}, speaker={}, start_secs={}, end_secs={}",
           active_call_ ? active_call_->id : "None", utterance.call_id, utterance.speaker, start.value_or(0),
           start.value_or(0) + seconds);
  if (active_call_ && active_call_->id == utterance.call_id) {
    if (counter) provider_.add(counter, seconds);
    return;
  }
  log.info("Updating metric snapshot for call_id={}, speaker={}, delta_secs={}", utterance.call_id,
           utterance.speaker, seconds);
  const auto parked = find_parked(utterance.call_id);
  if (parked == pending_final_metrics_.end()) return;
  if (counter) parked->metrics.*counter = saturating_add(parked->metrics.*counter, seconds);
  log.info("Updated metric snapshot for call_id={}, speaker={}, delta_secs={}", utterance.call_id,
           utterance.speaker, seconds);
}

// ---- Parked calls

std::vector<std::string> CallManager::ended_calls() {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> ids;
  for (const MetricsSnapshot& snapshot : pending_final_metrics_) ids.push_back(snapshot.call.id);
  return ids;
}

void CallManager::flush_metric_snapshot(const std::string& call_id, bool synchronous) {
  log.info("Flushing metric snapshot for call_id={}", call_id);
  std::unique_lock lock(mutex_);
  const auto parked = find_parked(call_id);
  if (parked == pending_final_metrics_.end()) return;
  const std::optional<GroupSettings> settings = group_settings_;
  const MetricsSnapshot snapshot = std::move(*parked);
  pending_final_metrics_.erase(parked);
  lock.unlock();

  if (!settings) return log.warn("No group settings; cannot send final call counters for {}", call_id);
  auto body = provider_.prepare_payload_data(*settings, snapshot.metrics, snapshot.call);
  if (!body) return log.warn("Failed to build final call counters payload: {}", body.error().debug());
  if (const Result sent = reporter_.send_prebuilt_json(std::move(*body), synchronous); !sent) {
    log.warn("Final call counters send failed for {}: {}", call_id, sent.error().debug());
  }
}

// With the mutex held.
std::vector<CallManager::MetricsSnapshot>::iterator CallManager::find_parked(const std::string& call_id) {
  return std::ranges::find_if(pending_final_metrics_,
                              [&](const MetricsSnapshot& each) { return each.call.id == call_id; });
}

}  // namespace talvo_sdk::endpoint
