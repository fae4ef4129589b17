// The road of a session against the demo account: each step uses what the one before it answered.
#include "loopback/demo_account.h"

#include <gtest/gtest.h>

#include "loopback/fetch.h"
#include "loopback/token.h"
#include "utils/text/base64.h"

namespace loopback {
namespace {

using nlohmann::json;

class DemoAccountTest : public testing::Test {
 protected:
  // Requests are written as "GET /things", with the body behind them.
  Answer ask(const std::string& line, const std::string& body = "") {
    const std::size_t blank = line.find(' ');
    Call call{.method = line.substr(0, blank)};
    if (!access_token_.empty()) call.headers.push_back("Authorization: Bearer " + access_token_);
    if (!body.empty()) call.body = body;
    return fetch(server_.url(line.substr(blank + 1)), call);
  }
  json data(const std::string& line, const std::string& body = "") {
    return json::parse(ask(line, body).body).at("data");
  }

  Server server_;
  std::string access_token_;
};

TEST_F(DemoAccountTest, ServesASessionFromLoginToLogout) {
  DemoAccount account;
  account.serve(server_);
  EXPECT_EQ(ask("GET /api/v2/app/endpoint/ep-1").status, 401);

  access_token_ =
      json::parse(ask("POST /oauth2/api-key/login", R"({"api_key":"K"})").body).at("access_token");
  const std::size_t claims_begin = access_token_.find('.') + 1;
  const std::size_t claims_end = access_token_.rfind('.');
  const json claims = json::parse(
      talvo_sdk::text::base64url_decode(access_token_.substr(claims_begin, claims_end - claims_begin))
          .value());
  EXPECT_GT(claims.at("exp"), std::time(nullptr) + 3000);

  const std::string endpoint = claims.at("sub");
  const std::string group = data("GET /api/v2/app/endpoint/" + endpoint).at("groupId");
  const std::string endpoint_path = "/groups/" + group + "/endpoint/" + endpoint;
  EXPECT_EQ(data("GET /api/v2/app" + endpoint_path + "/preferences").at("endpointId"), endpoint);
  const json entitlements = data("GET /api/v1/sdk/groups/" + group + "/entitlements");
  EXPECT_EQ(data("GET /api/v1/app/groups/" + group + "/entitlements"), entitlements);
  EXPECT_EQ(data("POST /api/v1/groups/" + group + "/get-entitled-models", R"({"mlModelKeys":["a","b"]})")
                .at("items")
                .at(1)
                .at("mlModelKey"),
            "b");
  EXPECT_EQ(json::parse(ask("GET /api/v1/calls/history?pageSize=1").body).at("calls").size(), 1);

  const std::string heartbeat = "GET /api/v1/app" + endpoint_path + "/heartbeat";
  EXPECT_EQ(data(heartbeat).at("groupSettingsLastUpdatedAt"),
            entitlements.at("settings").at("lastUpdatedAt"));
  account.settings["lastUpdatedAt"] = "2025-01-02T00:00:00Z";
  account.serve(server_);
  EXPECT_EQ(data(heartbeat).at("groupSettingsLastUpdatedAt"), "2025-01-02T00:00:00Z");

  EXPECT_EQ(ask("POST /oauth2/uak/logout").status, 200);
}

TEST_F(DemoAccountTest, HandsOutTheGivenTokens) {
  DemoAccount account("e1", "g1");
  account.access_token = token_for("e1", std::chrono::seconds(200));
  account.renewed_access_token = token_for("e1");
  account.serve(server_);

  const struct {
    const char* line;
    const char* body;
    const std::string& token;
  } cases[] = {
      {"POST /oauth2/api-key/login", "{}", account.access_token},
      {"POST /oauth2/api-key/login", "{}", account.renewed_access_token},
      {"POST /oauth2/token", "grant_type=authorization_code", account.access_token},
      {"POST /oauth2/token", "grant_type=refresh_token", account.renewed_access_token},
      {"POST /oauth2/uak/refresh", "{}", account.renewed_access_token},
  };
  for (const auto& item : cases) {
    EXPECT_EQ(json::parse(ask(item.line, item.body).body).at("access_token"), item.token) << item.line;
  }
  for (const char* way : {"", "/auto-activation", "/email/verify-passcode"}) {
    EXPECT_EQ(data(std::string("POST /api/v1/app/endpoint/authenticate") + way, "{}").at("accessToken"),
              account.access_token);
  }
}

}  // namespace
}  // namespace loopback
