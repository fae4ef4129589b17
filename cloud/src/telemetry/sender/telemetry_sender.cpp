// Body and headers of the request, and what its failure means.
#include "telemetry/sender/telemetry_sender.h"

#include <fmt/format.h>

#include <utility>
#include <vector>

#include "telemetry/resiliency/retry_rules.h"
#include "telemetry/sender/appinsights.h"
#include "utils/log/log.h"
#include "utils/text/uuid.h"

namespace talvo_sdk::telemetry {
namespace {

using http::HttpClientError;
using std::chrono::seconds;

const logging::Logger log("talvo_sdk::telemetry::service", "Telemetry");

constexpr seconds kUsualConnectTimeout{2};
constexpr seconds kUsualTimeout{5};
constexpr seconds kLongestSynchronousSend{5};
constexpr std::int32_t kEnvelopeVersion = 2;

http::HttpClient make_client(const TelemetrySenderSettings& settings, seconds timeout) {
  std::vector<std::string> proxies;
  if (settings.proxy) proxies.push_back(*settings.proxy);
  return {
      settings.user_agent.value_or("talvo-sdk-telemetry/2.0.4"),
      proxies,
      {.connect_timeout = settings.connect_timeout_secs.value_or(kUsualConnectTimeout), .timeout = timeout}};
}

// The token goes to the client as such, which then keeps it from other servers and out of the log.
http::Request make_request(std::string url, const http::Headers& headers) {
  http::Request request{.method = "POST", .url = std::move(url)};
  for (const auto& [name, value] : headers) {
    if (name != "Authorization") {
      request.headers.emplace_back(name, value);
    } else if (value.starts_with("Bearer ") || value.starts_with("bearer ")) {
      request.bearer_token = value.substr(value.find(' ') + 1);
    } else {
      request.bearer_token.reset();
    }
  }
  return request;
}

// Whether the service has found fault with the event itself. Other refusals may be those of a gateway before it.
bool condemns_event(int status) {
  return status == 400 || status == 413 || status == 422;
}

}  // namespace

Expected<std::shared_ptr<const TelemetrySender>, TelemetryError> TelemetrySender::build(
    TelemetrySenderSettings settings) {
  if (!settings.url.starts_with("http://") && !settings.url.starts_with("https://")) {
    return Unexpected<TelemetryError>(
        {TelemetryError::InitializationError, "Invalid URL format: " + http::without_secrets(settings.url)});
  }
  return std::shared_ptr<const TelemetrySender>(new TelemetrySender(std::move(settings)));
}

// With the usual time-out both clients are one, and share their connections.
TelemetrySender::TelemetrySender(TelemetrySenderSettings settings)
    : settings_(std::move(settings)),
      session_id_(text::new_uuid()),
      client_(make_client(settings_, settings_.timeout_secs.value_or(kUsualTimeout))),
      synchronous_client_(settings_.timeout_secs.value_or(kUsualTimeout) > kLongestSynchronousSend
                              ? make_client(settings_, kLongestSynchronousSend)
                              : client_) {}

Tags TelemetrySender::build_appinsights_tags() const {
  const std::optional<AgentState> agent = settings_.agent_state->get();
  const system_info::SystemInfo& host = *settings_.system_info;
  if (!agent) return AppInsightsWrapper::create_application_tags(session_id_, {}, {}, host);
  return AppInsightsWrapper::create_application_tags(session_id_, agent->talvo_id, agent->agent_id, host);
}

TelemetrySender::Result TelemetrySender::send_event_with_tags(const TelemetryEvent& event,
                                                              const Tags& stored_tags,
                                                              times::Instant event_time,
                                                              const std::stop_token& stop) const {
  return send(client_, event, stored_tags, event_time, stop);
}

TelemetrySender::Result TelemetrySender::send_event(const TelemetryEvent& event, times::Instant now,
                                                    const std::stop_token& stop) const {
  return send(synchronous_client_, event, {}, now, stop);
}

TelemetrySender::Result TelemetrySender::send(const http::HttpClient& client, const TelemetryEvent& event,
                                              const Tags& stored_tags, times::Instant time,
                                              const std::stop_token& stop) const {
  auto body = settings_.use_plain_json
                  ? event.body()
                  : wrap_in_appinsights(event, time, stored_tags).map(json::write<AppInsightsEnvelope>);
  if (!body) return Unexpected<SendFailure>({SendFailure::Unsendable, body.error()});

  OverriddenRequest own =
      settings_.request_override ? settings_.request_override(event) : OverriddenRequest();
  if (own.body) body = std::move(*own.body);
  log.debug("Telemetry event body: <{} bytes>", body->size());

  const http::Headers headers = settings_.header_provider ? settings_.header_provider() : http::Headers();
  const http::Request request = make_request(own.url.value_or(settings_.url), headers);
  const bool lacks_token = settings_.needs_token && !request.bearer_token;
  return client.request_raw(request, std::move(*body), stop).map_error([&](HttpClientError error) {
    return judge(std::move(error), lacks_token);
  });
}

// The rules read the whole reply. Nothing of it gets further than here.
SendFailure TelemetrySender::judge(HttpClientError error, bool lacks_token) const {
  SendFailure failure{.kind = kind_of(error, lacks_token),
                      .rate_limit_delay = extract_rate_limit_delay(error.text())};
  if (error.kind == HttpClientError::Kind::HttpError && !error.detail.empty()) {
    error.detail = fmt::format("<{} bytes>", error.detail.size());
  }
  failure.error = {TelemetryError::HttpError, error.text()};
  return failure;
}

// Only an event that is refused goes undelivered before its time is over. So this alone decides when billed usage may.
SendFailure::Kind TelemetrySender::kind_of(const HttpClientError& error, bool lacks_token) const {
  if (error.is_cancelled()) return SendFailure::Cancelled;
  if (error.failure == HttpClientError::Failure::Timeout) return SendFailure::TimedOut;
  // Some services answer 403 then. The next user's login brings a token, and the event is still good.
  if (lacks_token) return SendFailure::Unanswered;
  const bool may_succeed =
      should_retry_http_error(error.text()) || (settings_.is_billed && !condemns_event(error.status));
  if (!may_succeed) return SendFailure::Refused;
  return error.kind == HttpClientError::Kind::HttpError ? SendFailure::Failed : SendFailure::Unanswered;
}

Expected<AppInsightsEnvelope, TelemetryError> TelemetrySender::wrap_in_appinsights(
    const TelemetryEvent& event, times::Instant time, const Tags& stored_tags) const {
  const auto* custom = std::get_if<CustomEvent>(&event.content);
  auto properties = json::read<json::Any>(custom ? json::write(custom->properties) : event.body());
  if (!properties)
    return Unexpected<TelemetryError>({TelemetryError::SerializationError, properties.error().text});
  const std::string name = custom ? custom->name : fmt::format("{}Event", event.kind());

  Tags tags = build_appinsights_tags();
  for (const auto& [key, value] : stored_tags) {
    if (!value.empty()) tags[key] = value;
  }
  return AppInsightsWrapper::create_envelope(
      settings_.instrumentation_key,
      AppInsightsWrapper::to_base_data(name, std::move(*properties), kEnvelopeVersion), std::move(tags),
      time);
}

}  // namespace talvo_sdk::telemetry
