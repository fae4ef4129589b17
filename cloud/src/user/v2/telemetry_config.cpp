// The request for a workspace's telemetry address, and the waits between its attempts.
#include "user/v2/telemetry_config.h"

#include <algorithm>

#include "utils/log/log.h"

namespace talvo_sdk::user::v2 {
namespace {

using namespace std::chrono_literals;

const logging::Logger config_log("talvo_sdk::user::v2::telemetry_config", "TelemetryConfig");

constexpr std::chrono::seconds kLongestDelay = 60s;

// A missing key and a value that is not a string both give the fallback. A reply of {"code":7}
// thus reads as one without a code and is turned down, where a plain conversion would throw.
std::string text_at(const json::Any& object, const char* key, const char* otherwise = "") {
  return object.contains(key) && object[key].is_string() ? object[key].get<std::string>() : otherwise;
}

// An empty result means that the caller should try again later. The code, the data, the address
// and the key are required; the region may be missing and is then empty.
std::optional<TelemetryConfig> config_in(const json::Any& reply, std::int32_t workspace_id) {
  if (text_at(reply, "code") != "SUCCESS") {
    config_log.error("API returned error - Code: {}, Message: {}", text_at(reply, "code", "Unknown"),
                     text_at(reply, "message", "No message"));
    return {};
  }
  if (!reply.contains("data")) {
    config_log.error("Missing 'data' field in telemetry response");
    return {};
  }
  const json::Any& data = reply["data"];
  const std::string proxy = text_at(data, "proxyUrl");
  const std::string key = text_at(data, "appInsightsKey");
  if (proxy.empty() || key.empty()) {
    config_log.error("Missing required fields in telemetry response (proxyUrl or appInsightsKey)");
    return {};
  }
  const std::string url = proxy.substr(0, proxy.find_last_not_of('/') + 1) + "/v2/track";
  const std::string region = text_at(data, "region");
  config_log.info("Telemetry config fetched - URL: {}, Region: {}", http::without_secrets(url), region);
  return TelemetryConfig{std::to_string(workspace_id), url, key, region};
}

// The body of a refusal may repeat the key that it was asked with.
std::string text_for_log(const http::HttpClientError& error) {
  return http::without_request(error.text(), error.request_words);
}

}  // namespace

void TelemetryConfig::fields(json::Fields& f) {
  // These fields feed the debug text that send_to logs. The key is marked secret and the address
  // appears without its query, so a new field with either kind of content needs the same care.
  f.debug_only("workspace_id", workspace_id);
  f.debug_only("url", url).shown_without_query();
  f.debug_only("instrumentation_id", instrumentation_id).secret();
  f.debug_only("region", region);
}

void fetch_telemetry_config(const ApiClient& api, std::int32_t workspace_id,
                            const std::function<bool(const TelemetryConfig&)>& take, tasks::Clock& clock,
                            const std::stop_token& stop) {
  std::chrono::seconds delay = 1s;
  for (std::uint64_t attempt = 1;; ++attempt) {
    config_log.info("Fetching telemetry config for workspace {} (attempt {})", workspace_id, attempt);
    const auto reply = api.request_proxy_config(workspace_id, stop);
    // The stop is checked before the reply is looked at. An answer that arrives after a logout is
    // dropped even if it is good.
    if (stop.stop_requested()) return;
    if (!reply) {
      config_log.warn("Failed to fetch telemetry config (attempt {}): {}", attempt,
                      text_for_log(reply.error()));
    } else if (const auto config = config_in(*reply, workspace_id); config && take(*config)) {
      return;
    }
    // A failed request, an unusable answer and a refusal by `take` all come here and wait alike.
    config_log.info("Retrying telemetry config fetch in {}s", delay.count());
    // A stop ends the wait early, so that ending the task does not take up to a minute.
    if (!clock.sleep_for(delay, stop)) return;
    // The delay runs 1, 2, 4, 8, 16, 32 and then 60, since 64 is over the limit, and stays there.
    delay = std::min(2 * delay, kLongestDelay);
  }
}

}  // namespace talvo_sdk::user::v2
