// What logins and renewals send, and which answers they take.
#include "user/v3/records/logins.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "loopback/token.h"
#include "user/v3/records/test_reading.h"
#include "utils/text/url_encoding.h"

namespace talvo_sdk::user::v3 {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(LoginRequests, AreWhatTheServicesExpect) {
  UakAuthenticateRequest login{
      .app_version = "2.0.1", .machine_name = "", .group_id = "G", .account_id = "", .user_id = ""};
  EXPECT_EQ(json::write(login), R"({"appVersion":"2.0.1","groupId":"G","userId":"","force":false})");
  login.machine_name = "HOST";
  EXPECT_EQ(json::write(login),
            R"({"appVersion":"2.0.1","machineName":"HOST","groupId":"G","userId":"","force":false})");

  EXPECT_EQ(json::write(AutoActivateRequest{"a_b", "a", "b", "", true}),
            R"({"userId":"a_b","sysUserName":"a","sysDomainName":"b","installerId":"","force":true})");
  EXPECT_EQ(json::write(SendEmailPasscodeRequest{" a@b "}), R"({"email":" a@b "})");
  EXPECT_EQ(json::write(VerifyEmailPasscodeRequest{"e", "f", "i", "c", true}),
            R"({"clientId":"talvo-app","email":"e","flowId":"f","installerId":"i","code":"c","force":true})");
  EXPECT_EQ(json::write(UakTokenRefreshRequest{}), R"({"refresh_token":""})");
  EXPECT_EQ(json::write(UakLogoutRequest{"t"}), R"({"access_token":"t"})");
  EXPECT_EQ(json::write(ApiKeyLoginRequest{"k"}), R"({"api_key":"k"})");
  EXPECT_EQ(json::write(OAuth2TokenRevokeRequest{"e"}), R"({"client_id":"talvo-app","email":"e"})");
}

TEST(LoginForms, AreWhatTheIdentityServiceExpects) {
  const std::string scope = "&scope=openid%2Bprofile%2Bemail%2Boffline_access";
  EXPECT_EQ(text::encode_form(oauth2_refresh_form("r 1")),
            "client_id=talvo-app&grant_type=refresh_token" + scope + "&refresh_token=r+1");
  EXPECT_EQ(text::encode_form(oauth2_login_form({.code = "c", .code_verifier = "v", .redirect_uri = "u"})),
            "client_id=talvo-app&grant_type=authorization_code" + scope +
                "&code=c&code_verifier=v&audience=&redirect_uri=u");
}

TEST(LoginReplies, AreReadStrictlyAndShownWithoutSecrets) {
  const std::string token = loopback::token_for("ep-1");
  const nlohmann::json renewal = {{"access_token", token},
                                  {"refresh_token", "SECRET"},
                                  {"refresh_token_expires_at", "2025-06-01T12:00:00+02:00"},
                                  {"token_type", 7}};
  const std::string hidden = R"("***REDACTED***")";
  EXPECT_EQ(read_record<TokenRefreshResponse>(renewal),
            "TokenRefreshResponse { access_token: " + hidden + ", refresh_token: " + hidden +
                ", refresh_token_expires_at: 2025-06-01T10:00:00Z }");
  EXPECT_THAT(read_record<TokenRefreshResponse>(without(renewal, "refresh_token_expires_at")),
              StartsWith("missing field `refresh_token_expires_at`"));
  EXPECT_THAT(read_record<OAuth2TokenResponse>(renewal), StartsWith("missing field `id_token`"));

  nlohmann::json opaque = renewal;
  opaque["access_token"] = "SECRET";
  EXPECT_THAT(read_record<TokenRefreshResponse>(opaque),
              AllOf(StartsWith("Invalid JWT format"), Not(HasSubstr("SECRET"))));

  const nlohmann::json key_login = {{"access_token", token},
                                    {"user_id", "u"},
                                    {"group_id", "g"},
                                    {"authenticated_at", "9999-12-31T23:59:59Z"}};
  EXPECT_THAT(read_record<ApiKeyLoginResponse>(key_login),
              HasSubstr(R"(token_type: "", expires_in: 0, user_id: "u", group_id: "g", )"
                        "authenticated_at: 9999-12-31T23:59:59Z"));
  nlohmann::json endless = key_login;
  endless["expires_in"] = nullptr;
  EXPECT_THAT(read_record<ApiKeyLoginResponse>(endless), StartsWith("invalid type: null"));

  const nlohmann::json user = {{"email", "SECRET"}, {"firstName", "A"}, {"lastName", "B"}, {"userId", "u"}};
  const nlohmann::json passcode_login = {
      {"accessToken", token}, {"refreshToken", "SECRET"}, {"refreshTokenExpiresAt", "2025-06-01T12:00:00Z"},
      {"accountId", "a"},     {"groupId", "g"},           {"isNewUser", false},
      {"user", user}};
  EXPECT_THAT(read_record<VerifyEmailPasscodeResponseData>(passcode_login),
              AllOf(HasSubstr(R"(user: PasscodeUser { email: ***, first_name: "A")"),
                    Not(HasSubstr("SECRET")), Not(HasSubstr(token))));
  EXPECT_THAT(read_record<VerifyEmailPasscodeResponseData>(without(passcode_login, "isNewUser")),
              StartsWith("missing field `isNewUser`"));
}

TEST(LoginReplies, NeedTheirEnvelopes) {
  EXPECT_EQ(read_record<SubmitOnboardingFormResponse>(
                {{"success", true}, {"message", nullptr}, {"statusCode", 201}}),
            R"(SubmitOnboardingFormResponse { success: true, message: "", status_code: 201 })");
  EXPECT_THAT(read_record<SubmitOnboardingFormResponse>({{"success", true}, {"statusCode", 70000}}),
              StartsWith("invalid type"));

  const nlohmann::json installation = {{"installerId", "i"},
                                       {"accountId", "a"},
                                       {"groupId", "g"},
                                       {"status", "inactive"},
                                       {"appConfig",
                                        {{"defaultAuthenticationModes", nlohmann::json::array()},
                                         {"endpointAuthenticationMode", {{"mode", "UAK"}}}}}};
  EXPECT_THAT(read_record<InstallerIdVerifyResponse>({{"message", "m"}, {"data", installation}}),
              StartsWith(R"(InstallerIdVerifyResponse { message: "m", data: InstallerIdVerifyData { )"));
  EXPECT_THAT(read_record<InstallerIdVerifyResponse>({{"data", installation}}),
              StartsWith("missing field `message`"));

  nlohmann::json shouting = installation;
  shouting["status"] = "ACTIVE";
  EXPECT_THAT(read_record<InstallerIdVerifyData>(shouting),
              StartsWith("unknown variant `ACTIVE`, expected `active` or `inactive`"));
}

}  // namespace
}  // namespace talvo_sdk::user::v3
