// Posts one event, once: as the JSON of its record or in an envelope (appinsights.h). What becomes of an event
// that fails is the caller's decision.
//
// A sender never changes; a service that gets another address builds another. Any number of threads may use it.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "telemetry/events/telemetry_error.h"
#include "telemetry/resiliency/stored_event.h"
#include "telemetry/sender/agent_state.h"
#include "telemetry/sender/request_hooks.h"
#include "utils/expected.h"
#include "utils/http/http_client.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::telemetry {

struct AppInsightsEnvelope;

struct TelemetrySenderSettings {
  std::string url;
  std::shared_ptr<const system_info::SystemInfo> system_info;
  std::optional<std::chrono::seconds> connect_timeout_secs;  // absent: 2 s
  std::optional<std::chrono::seconds> timeout_secs;          // for a whole request; absent: 5 s
  std::optional<std::string> user_agent;
  std::optional<std::string> proxy;
  std::string instrumentation_key;
  std::shared_ptr<const AgentSlot> agent_state = std::make_shared<AgentSlot>();
  HeaderProvider header_provider;
  RequestOverride request_override;
  bool needs_token = false;
  bool is_billed = false;
  bool use_plain_json = true;
};

// Why an event has not arrived.
struct SendFailure {
  enum Kind : std::uint8_t {
    Cancelled,  // by the caller's stop token; that is no attempt
    TimedOut,
    Unanswered,  // there was no reply from the service, or no token to ask it with
    Failed,      // the service has answered, and a later try may succeed
    Refused,     // no later try will
    Unsendable,  // the event has no body
  };

  Kind kind;
  // Has the length of the reply's body in its place: a service that refuses a request often repeats it, with the
  // token and what was said.
  TelemetryError error;
  std::optional<std::uint64_t> rate_limit_delay = {};  // in seconds
};

class TelemetrySender {
 public:
  using Result = Expected<void, SendFailure>;

  // Fails for an address that begins with neither "http://" nor "https://".
  static Expected<std::shared_ptr<const TelemetrySender>, TelemetryError> build(
      TelemetrySenderSettings settings);

  // The envelope's tags of this moment. They are stored with an event, which may leave after the agent has.
  Tags build_appinsights_tags() const;

  // For an event that has waited, with the tags and the time of its storing.
  Result send_event_with_tags(const TelemetryEvent& event, const Tags& stored_tags, times::Instant event_time,
                              const std::stop_token& stop) const;

  // For an event whose producer waits. Takes five seconds at most, whatever the settings allow.
  Result send_event(const TelemetryEvent& event, times::Instant now, const std::stop_token& stop) const;

 private:
  explicit TelemetrySender(TelemetrySenderSettings settings);

  Result send(const http::HttpClient& client, const TelemetryEvent& event, const Tags& stored_tags,
              times::Instant time, const std::stop_token& stop) const;
  SendFailure judge(http::HttpClientError error, bool lacks_token) const;
  SendFailure::Kind kind_of(const http::HttpClientError& error, bool lacks_token) const;
  Expected<AppInsightsEnvelope, TelemetryError> wrap_in_appinsights(const TelemetryEvent& event,
                                                                    times::Instant time,
                                                                    const Tags& stored_tags) const;

  const TelemetrySenderSettings settings_;
  const std::string session_id_;
  const http::HttpClient client_;
  const http::HttpClient synchronous_client_;
};

}  // namespace talvo_sdk::telemetry
