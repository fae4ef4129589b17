// The requests to the dashboard service.
#include "call_insights/call_insights_service.h"

#include "call_insights/records.h"
#include "proxy/proxy_manager.h"
#include "utils/json/json.h"
#include "utils/log/log.h"
#include "utils/text/url_encoding.h"

namespace talvo_sdk::call_insights {
namespace {

using types::structs::CallInfo;
using types::structs::InsightsData;
using types::structs::PortalAuth;
using types::structs::UpdateCallInsightsData;
using user::UserError;
using Error = Unexpected<UserError>;

const logging::Logger log("talvo_sdk::call_insights", "CallInsightsService");

http::HttpClient make_client(const std::string& address) {
  const auto proxy = proxy::ProxyManager::instance().resolve_for(address);
  if (proxy) {
    log.info("Using resolved proxy {} for dashboard API", http::without_secrets(*proxy));
  } else {
    log.info("No proxy resolved for dashboard API; using direct connection");
  }
  return {"TalvoSdk/" TALVO_VERSION, {proxy.value_or("")}};
}

UserError map_to_user_error(const http::HttpClientError& error, const std::string& url) {
  const std::string shown = http::without_secrets(url);
  if (error.kind == http::HttpClientError::Kind::HttpError) {
    log.error("Request to {} failed: {} {}", shown, http::status_text(error.status),
              http::without_request(error.detail, error.request_words));
    return user::map_http_to_user_error(error.status);
  }
  if (!error.is_cancelled()) log.error("Request to {} failed: {}", shown, error.text());
  return {UserError::UnknownError, error.text()};
}

}  // namespace

CallInsightsService::CallInsightsService(const services::ServiceTable& services,
                                         types::enums::Environment environment)
    : base_(services.address(services::Service::Dashboard, environment) + "/api/v1/calls/"),
      client_(make_client(base_)) {}

void CallInsightsService::set_portal_auth(std::optional<PortalAuth> auth) {
  const std::lock_guard lock(mutex_);
  auth_ = std::move(auth);
}

Expected<PortalAuth, UserError> CallInsightsService::portal_auth() const {
  const std::lock_guard lock(mutex_);
  if (!auth_) return Error({UserError::UnknownError, "Not authenticated"});
  return *auth_;
}

Expected<std::string, UserError> CallInsightsService::call_url(const std::string& call_id) const {
  const auto segment = text::encode_path_segment(call_id);
  if (!segment) return Error({UserError::UnknownError, "Invalid call id"});
  return base_ + *segment;
}

Expected<std::vector<CallInfo>, UserError> CallInsightsService::get_call_list(
    std::uint32_t page_size, const std::stop_token& stop) const {
  log.info("Getting call list: count={}", page_size);
  const auto auth = portal_auth();
  if (!auth) return Error(auth.error());
  const std::string query = text::encode_form({{"groupId", auth->group_id},
                                               {"agentId", auth->agent_id},
                                               {"pageSize", std::to_string(page_size)},
                                               {"callStatus", "Completed"}});
  const http::Request request{.url = base_ + "history?" + query, .bearer_token = auth->token};
  auto reply = client_.request<CallListResponse>(request, stop);
  if (!reply) return Error(map_to_user_error(reply.error(), request.url));
  return to_call_list(std::move(*reply));
}

Expected<InsightsData, UserError> CallInsightsService::get_call_insights(const std::string& call_id,
                                                                         const std::stop_token& stop) const {
  log.info("Getting call insights: call_id={}", call_id);
  const auto auth = portal_auth();
  if (!auth) return Error(auth.error());
  const auto url = call_url(call_id);
  if (!url) return Error(url.error());
  const http::Request request{.url = *url + "?" + text::encode_form({{"groupId", auth->group_id}}),
                              .bearer_token = auth->token};
  auto reply = client_.request<CallInsightsResponse>(request, stop);
  if (!reply) return Error(map_to_user_error(reply.error(), request.url));
  if (log.passes(logging::Level::Debug)) log.debug("get_call_insights response: {}", json::debug(*reply));
  return to_insights(std::move(*reply));
}

Expected<void, UserError> CallInsightsService::update_call_insights(const std::string& call_id,
                                                                    const UpdateCallInsightsData& changes,
                                                                    const std::stop_token& stop) const {
  const bool is_feedback = !changes.feedback_items.empty();
  log.info("Updating call insights{}: call_id={}", is_feedback ? " feedback" : "", call_id);
  const auto auth = portal_auth();
  if (!auth) return Error(auth.error());
  const auto url = call_url(call_id);
  if (!url) return Error(url.error());
  const http::Request request{.method = is_feedback ? "POST" : "PATCH",
                              .url = *url + (is_feedback ? "/feedback" : "/insights"),
                              .bearer_token = auth->token};
  const std::string body = is_feedback ? feedback_request(auth->group_id, changes.feedback_items)
                                       : comments_request(auth->group_id, changes.additional_comments);
  const auto reply = client_.request_raw(request, body, stop);
  if (!reply) return Error(map_to_user_error(reply.error(), request.url));
  return {};
}

}  // namespace talvo_sdk::call_insights
