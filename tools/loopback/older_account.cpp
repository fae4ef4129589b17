// The replies of the older account service, in the order of a session.
#include "loopback/older_account.h"

#include "loopback/digest.h"
#include "loopback/token.h"

namespace loopback {
namespace {

using namespace std::chrono_literals;
using nlohmann::json;

Reply reply_with(const json& record) {
  return {.body = record.dump()};
}

// For callers that bring a token in this header.
Server::Handler for_agent(Server::Handler reply, const char* header = "x-talvo-access-token") {
  return
      [=](const Request& request) { return request.header(header) ? reply(request) : Reply{.status = 401}; };
}

void serve_logins(Server& server, const OlderAccount& account) {
  const auto log_in_by = [account](const char* key) {
    return [=](const Request& request) {
      const std::string login_id = json::parse(request.body).at(key);
      if (!login_id.starts_with(account.workspace_key + "-")) return Reply{.status = 404};
      return reply_with(account.login(login_id));
    };
  };
  server.on("GET /api/installers/*/verify", reply_with({{"isInstallerIdValid", true},
                                                        {"activationMechanism", "AA"},
                                                        {"workspaceKey", account.workspace_key}}));
  server.on("POST /api/agents/authenticate", log_in_by("licenseKey"));
  server.on(
      "POST /api/Agents/isloggedin",
      reply_with({{"success", true}, {"isLoggedIn", false}, {"isDisabled", false}, {"lastMachine", ""}}));
  server.on("POST /api/agents/*/autologin", for_agent(log_in_by("loginId")));
  server.on("POST /api/agents/reauthenticate", for_agent(log_in_by("loginId"), "x-talvo-refresh-token"));
}

void serve_models(Server& server, const OlderAccount& account) {
  json models = {
      {"at", json::object()}, {"ncIn", json::object()}, {"ncOut", json::object()}, {"retentionLimit", 2}};
  for (const auto& [kind, file] : account.models) {
    models[kind] = {{"fileName", file.name},
                    {"downloadUrl", file.serve(server)},
                    {"sha256Hash", digest_of(file.content)}};
  }
  server.on("GET /api/app-updates/app-version-details",
            reply_with({{"app", account.app}, {"models", models}}));
}

void serve_session(Server& server, const OlderAccount& account) {
  server.on("GET /api/workspaces/*/proxy-config",
            reply_with({{"code", "SUCCESS"},
                        {"data", {{"proxyUrl", server.url("/")}, {"appInsightsKey", "demo-key"}}}}));
  server.on("POST /api/agents/*/heartbeat", for_agent(reply_with({{"appConfig", account.agent["appConfig"]},
                                                                  {"isDisabled", false},
                                                                  {"isLoginExpired", false},
                                                                  {"success", true}})));
  server.on("PATCH /api/agents/*/preferences", for_agent(reply_with(true)));
  server.on("POST /api/Feedback", for_agent(reply_with(true)));
  server.on("PATCH /api/agents/*/logout", for_agent(reply_with(true)));
}

}  // namespace

OlderAccount::OlderAccount(std::string key) : workspace_key(std::move(key)) {
  agent = json::parse(R"({
    "agentId": 5, "teamId": 3, "workspaceId": 9, "agentName": "Otto Older", "isDisabled": false,
    "createdAtUtc": "2025-01-01T00:00:00Z", "isPasswordTemporary": false,
    "appConfig": {
      "autoConfiguration": true, "isSynthesisToggleAbilityEnabled": true, "isIncomingSynthAbilityEnabledV2": true,
      "showIncompatibilityMessages": false, "isVolumeOptimizationEnabled": false, "isVolumeChangeEnabled": false,
      "isVoicePersonalisationEnabled": false,
      "widgetConfiguration": {"isWidgetEnabled": false, "isWidgetCloseable": false}
    },
    "agentPreferences": {
      "agentPreferenceId": 1, "isAutoLoginEnabled": true, "isFeedbackSubmissionEnabled": true,
      "isSynthesisEnabled": true, "isIncomingSynthesisEnabled": false
    }
  })");

  app = json::parse(R"({
    "version": "2.0.1", "forceUpdate": 0, "networkThrottlingSpeedInKbps": 0,
    "updateStartTime": "", "updateEndTime": ""
  })");
}

json OlderAccount::login(const std::string& login_id) const {
  json agent_info = agent;
  agent_info["loginId"] = login_id;
  return {{"success", true},
          {"message", "OK"},
          {"accessToken", access_token.empty() ? token_for(login_id) : access_token},
          {"refreshToken", refresh_token.empty() ? token_for(login_id, 30 * 24h) : refresh_token},
          {"isLoggedIn", false},
          {"isSessionCheck", false},
          {"modelType", model_type},
          {"agentInfo", agent_info},
          {"currentActivationMechanism", "UAK"},
          {"createdAt", "2025-01-01T00:00:00Z"}};
}

void OlderAccount::serve(Server& server) const {
  serve_logins(server, *this);
  serve_models(server, *this);
  serve_session(server, *this);
}

}  // namespace loopback
