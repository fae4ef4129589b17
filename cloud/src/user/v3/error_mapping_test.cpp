// Error bodies of both services, and replies without one.
#include "user/v3/error_mapping.h"

#include <gtest/gtest.h>

#include "support/untrusted_server.h"
#include "utils/http/http_client.h"

namespace talvo_sdk::user::v3 {
namespace {

TEST(ErrorMapping, ReadsTheBodyFirstAndThenTheStatus) {
  const struct {
    int status;
    const char* body;
    UserError expected;
  } cases[] = {
      // The code counts, whatever the status says.
      {401, R"({"statusCode":409,"errorCode":"SESSION_EXISTS","message":"m"})", UserError::SessionExists},
      {500, R"({"status_code":409,"error_code":"NOT_FOUND","message":"m"})", UserError::InvalidCredentials},
      {400, R"({"statusCode":1,"errorCode":{"invalid_grant":null},"message":""})", UserError::InvalidGrant},
      {400,
       R"({"statusCode":1,"errorCode":"BUSINESS_RULE_VIOLATION","message":"use SSO"})",
       {UserError::AuthenticationMechanismMismatch, "use SSO"}},
      {400,
       R"({"statusCode":1,"errorCode":"AUTHENTICATION_REQUIRED","message":"again"})",
       {UserError::AuthenticationRequired, "again"}},
      {400,
       R"({"statusCode":1,"errorCode":"session_exists","message":"m"})",
       {UserError::UnknownError, "Unrecognized error code from backend"}},
      // Of the identity service.
      {500, R"({"error":"invalid_grant"})", UserError::InvalidGrant},
      {400,
       R"({"error":"invalid_scope","error_description":"no"})",
       {UserError::UnknownError, "Unrecognized OAuth2 error: no"}},
      // A failing server isn't known to have judged anything.
      {500, R"({"statusCode":500,"errorCode":"DB_TIMEOUT","message":"m"})", UserError::ServerDown},
      {503, R"({"status":503,"error":"Service Unavailable"})", UserError::ServerDown},
      // Neither.
      {404, R"({"statusCode":409,"errorCode":"SESSION_EXISTS"})", UserError::InvalidCredentials},
      {401, R"({"statusCode":409,"errorCode":7,"message":"m"})", UserError::SessionExpired},
      {503, "", UserError::ServerDown},
      {418, "<html>", {UserError::UnknownError, "I'm a teapot"}},
      {499, "", {UserError::UnknownError, "Unknown Http Error"}},
  };
  for (const auto& [status, body, expected] : cases) {
    EXPECT_EQ(map_v3_http_error(status, body), expected) << status << " " << body;
  }
}

TEST(ErrorMapping, AServerThatNobodyVouchesForIsUnreachable) {
  support::UntrustedServer server;
  const auto reply = http::HttpClient("", {}).request<bool>({.url = server.url(), .bearer_token = "t"}, {});
  ASSERT_FALSE(reply);
  EXPECT_EQ(map_to_user_error(reply.error(), false), UserError::ServerUnreachable);
  EXPECT_FALSE(server.got_a_request());
}

}  // namespace
}  // namespace talvo_sdk::user::v3
