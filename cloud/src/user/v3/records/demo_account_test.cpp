// The records as the services of a working account take and send them.
#include "loopback/demo_account.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "user/v3/records/endpoint.h"
#include "user/v3/records/entitlements.h"
#include "user/v3/records/logins.h"
#include "user/v3/records/models.h"
#include "utils/http/http_client.h"

namespace talvo_sdk::user::v3 {
namespace {

// Sends real HTTP requests to a local server that plays the account, so a test passes only if the
// records and the server's answers fit each other. The tests name the reply type; the helpers send
// the request, report a failure and hand back the record.
class DemoAccountRecords : public testing::Test {
 protected:
  // The server is already constructed here, since members come before the constructor's body. The
  // ids "e1" and "g1" return in the paths and expected values of the tests.
  DemoAccountRecords() { loopback::DemoAccount("e1", "g1").serve(server_); }

  template <typename Reply>
  Reply get(const std::string& path) {
    return checked(client_.request<Reply>(request("GET", path), {}));
  }
  // The caller names only the reply, and the type of the body is deduced from the argument.
  template <typename Reply, typename Record>
  Reply post(const std::string& path, const Record& body) {
    return checked(client_.request<Reply>(request("POST", path), body, {}));
  }
  template <typename Reply>
  Reply post_form(const std::string& path, const Form& form) {
    return checked(client_.request_form<Reply>(request("POST", path), form, {}));
  }

 private:
  // All requests carry the same bearer token, those that log in as well.
  http::Request request(const std::string& method, const std::string& path) {
    return {.method = method, .url = server_.url(path), .bearer_token = "t"};
  }
  // A failure is recorded without ending the test, and an empty reply stands in for the missing
  // one. Later checks on it may then fail too, so the first message is the one to read.
  template <typename Reply>
  Reply checked(Expected<Reply, http::HttpClientError> reply) {
    if (!reply) ADD_FAILURE() << json::type_name<Reply>() << ": " << reply.error().text();
    return reply ? *reply : Reply();
  }

  // Declared before the client, so the client is destroyed first, while the server still exists.
  loopback::Server server_;
  http::HttpClient client_{"TalvoSdk/2.0.1", {}};
};

TEST_F(DemoAccountRecords, LogInByEveryMeans) {
  const auto installation = get<InstallerIdVerifyResponse>("/api/v1/app/installer/i/verify").data;
  EXPECT_EQ(installation.status, Status::Active);

  const std::string authenticate = "/api/v1/app/endpoint/authenticate";
  // The refresh token "r1" is the one that the refresh requests at the end of this test send.
  EXPECT_EQ(post<AuthenticateResponse>(authenticate, UakAuthenticateRequest()).data.refresh_token, "r1");
  const auto automatic = post<AuthenticateResponse>(authenticate + "/auto-activation", AutoActivateRequest());
  // The subject in the token's claims must be the endpoint that the fixture was built with.
  EXPECT_EQ(automatic.data.access_token.claims.sub, "e1");

  const auto sent =
      post<SendEmailPasscodeResponse>(authenticate + "/email/send-passcode", SendEmailPasscodeRequest{"a@b"});
  // Takes the address and the flow id from the first answer, so the second step depends on the
  // first as in a real login.
  const VerifyEmailPasscodeRequest passcode{.email = sent.data.email, .flow_id = sent.data.flow_id};
  const auto verified = post<VerifyEmailPasscodeResponse>(authenticate + "/email/verify-passcode", passcode);
  EXPECT_EQ(verified.data.user.email, sent.data.email);

  // This reply and the OAuth2 ones below have their fields at the top, without the `data` level of
  // the replies above.
  EXPECT_EQ(post<ApiKeyLoginResponse>("/oauth2/api-key/login", ApiKeyLoginRequest{"K"}).group_id, "g1");
  const auto oauth2 = post_form<OAuth2TokenResponse>("/oauth2/token", oauth2_login_form({}));
  EXPECT_EQ(oauth2.id_token.claims.email, sent.data.email);

  // The two ways to refresh differ in path and in body, a form here and a record below, but share
  // one reply type.
  EXPECT_EQ(post_form<TokenRefreshResponse>("/oauth2/token", oauth2_refresh_form("r1")).refresh_token, "r1");
  EXPECT_EQ(post<TokenRefreshResponse>("/oauth2/uak/refresh", UakTokenRefreshRequest{"r1"}).refresh_token,
            "r1");
}

// Mostly compares the answers with one another, because the records of one account must agree on
// its group and its time stamps.
TEST_F(DemoAccountRecords, TellEverythingOfASession) {
  // The common middle of several paths; what stands before it differs in the API version.
  const std::string endpoint = "/groups/g1/endpoint/e1";
  const auto entitlements = get<GroupEntitlementsResponse>("/api/v1/sdk/groups/g1/entitlements").data;
  EXPECT_TRUE(entitlements.features.noise_cancellation);
  const EndpointDetails details = get<EndpointDetailsResponse>("/api/v2/app/endpoint/e1").data;
  EXPECT_EQ(details.group_id, entitlements.group_id);
  const auto preferences = get<EndpointPreferencesResponse>("/api/v2/app" + endpoint + "/preferences").data;
  EXPECT_TRUE(preferences.is_nc_synth_enabled);

  const auto stamps = get<HeartbeatResponse>("/api/v1/app" + endpoint + "/heartbeat").data;
  // The three stamps must equal those in the records fetched above. If they differed for an
  // unchanged account, they could not show whether a record is out of date.
  EXPECT_EQ(stamps.group_features_last_updated_at, entitlements.features.last_updated_at);
  EXPECT_EQ(stamps.group_settings_last_updated_at, entitlements.settings.last_updated_at);
  EXPECT_EQ(stamps.endpoint_details_last_updated_at, details.last_updated_at);

  // The same path as for reading the preferences, with POST in place of GET.
  const auto updated = post<UpdateEndpointPreferenceResponse>("/api/v2/app" + endpoint + "/preferences",
                                                              types::structs::PreferencePayload());
  EXPECT_EQ(updated.status_code, 200);
  EXPECT_TRUE(
      post<SubmitOnboardingFormResponse>("/api/v1/app/self-serve/leads", types::structs::OnboardingForm())
          .success);

  const auto models = post<EntitledModelsResponse>("/api/v1/groups/g1/get-entitled-models",
                                                   EntitledModelsRequest{{"a", "b"}});
  // An assertion that ends the test, because the next line reads the element at index 1 and would
  // be out of range in a shorter list.
  ASSERT_EQ(models.data.items.size(), 2);
  // The second key asked for comes back second, so the order of the request is kept.
  EXPECT_EQ(models.data.items[1].ml_model_key, "b");
  // Nothing is compared here: the helper reports a failure if the request fails or the reply
  // cannot be read.
  post<ModelReleasesResponse>("/api/v1/groups/g1/get-model-releases", ModelReleasesRequest{.query = "1.0"});
}

}  // namespace
}  // namespace talvo_sdk::user::v3
