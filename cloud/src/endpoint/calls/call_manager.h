// Follows the endpoint's calls, one at a time, and reports their counters to "/api/v1/events/qsi/counters".
//
// While a call goes on they are reported every period. When it ends, what is left is parked: transcripts of its
// last words may still come, and add to the talk times. `flush_metric_snapshot` sends it.
//
// Any thread may call any operation.
#pragma once

#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "endpoint/calls/call_metrics_provider.h"
#include "endpoint/metrics/metrics_reporter.h"
#include "endpoint/state/state_update.h"
#include "types/calls.h"

namespace talvo_sdk::endpoint {

class CallManager {
 public:
  struct CallChange {
    std::string call_id;
    bool started;
    bool is_complete = false;  // it has just been parked, and no transcript is still to come
  };

  explicit CallManager(const ProducerSetup& setup);

  void set_group_settings(const GroupSettings& settings);
  void set_bearer_token(const auth_token::JwtToken& token);
  void set_interval(std::chrono::seconds interval);
  // No periodic reports until the next call starts.
  void stop();

  // The start of a call, or with an "endTime" its end. A start while a call goes on gives nothing; the end of
  // another call is given back and changes nothing. The error is about the text.
  Expected<std::optional<CallChange>, std::string> on_call_track_event(std::string_view text);
  void on_state_update(const StateUpdate& update);
  // Every utterance counts at least a second.
  void update_talk_duration(const types::structs::TranscriptPublishEventData& utterance);

  std::optional<Call> active_call();
  // The ids of the calls that are parked, in the order of their ends.
  std::vector<std::string> ended_calls();
  // Sends the call's last counters if it is parked, and forgets them. Failures are logged.
  void flush_metric_snapshot(const std::string& call_id, bool synchronous);

 private:
  struct MetricsSnapshot {
    Call call;
    CallMetricsData metrics;
  };

  void start_call(const types::structs::CallTrackEventData& event);
  void end_call(const types::structs::CallTrackEventData& event);
  std::uint64_t second_or_now(std::string_view time) const;
  std::vector<MetricsSnapshot>::iterator find_parked(const std::string& call_id);

  const tasks::Clock& clock_;

  // Taken by whoever starts or stops the reporter, before `mutex_`. The reporter's task never takes it.
  std::mutex one_event_;

  std::mutex mutex_;  // guards these three; never held during a send or a wait for the task
  std::optional<Call> active_call_;
  std::vector<MetricsSnapshot> pending_final_metrics_;
  std::optional<GroupSettings> group_settings_;

  CallMetricsPayloadProvider provider_;
  MetricsReporter reporter_;
};

}  // namespace talvo_sdk::endpoint
