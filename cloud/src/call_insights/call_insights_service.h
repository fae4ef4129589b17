// Asks the dashboard service for the agent's past calls and their insights, and sends the agent's changes
// back.
//
//   CallInsightsService insights(services, environment);
//   insights.set_portal_auth(auth);  // after each login; without it every request fails
//   auto calls = insights.get_call_list(20, stop);
//
// Operations block until the service has answered. Any number of threads may use them at once.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "services/services.h"
#include "types/calls.h"
#include "types/enums.h"
#include "types/events.h"
#include "types/user_error.h"
#include "utils/expected.h"
#include "utils/http/http_client.h"

namespace talvo_sdk::call_insights {

class CallInsightsService {
 public:
  CallInsightsService(const services::ServiceTable& services, types::enums::Environment environment);

  // Requests that are under way keep what they began with.
  void set_portal_auth(std::optional<types::structs::PortalAuth> auth);

  // The newest completed calls.
  Expected<std::vector<types::structs::CallInfo>, user::UserError> get_call_list(
      std::uint32_t page_size, const std::stop_token& stop) const;
  Expected<types::structs::InsightsData, user::UserError> get_call_insights(
      const std::string& call_id, const std::stop_token& stop) const;
  // Sends the feedback if there is any, otherwise the comments, even empty ones.
  Expected<void, user::UserError> update_call_insights(const std::string& call_id,
                                                       const types::structs::UpdateCallInsightsData& changes,
                                                       const std::stop_token& stop) const;

 private:
  Expected<types::structs::PortalAuth, user::UserError> portal_auth() const;
  Expected<std::string, user::UserError> call_url(const std::string& call_id) const;

  const std::string base_;  // "https://dashboard.example.com/api/v1/calls/"
  const http::HttpClient client_;
  mutable std::mutex mutex_;
  std::optional<types::structs::PortalAuth> auth_;
};

}  // namespace talvo_sdk::call_insights
