// What a logged-in user sends and asks for.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "user/v3/test_fixture.h"

namespace talvo_sdk::user::v3 {
namespace {

using loopback::Reply;
using testing::HasSubstr;
using testing::SizeIs;

// Runs the same calls before and after a login: first they have to fail without reaching the
// server, then carry the ids and bodies expected of this user.
TEST(UserData, TravelsWithTheUsersToken) {
  ConnectedClient client;
  UserV3& user = client.user;
  // Goes through with_auth and request directly, with a multipart form as the body instead of
  // JSON.
  const auto send_feedback = [&] {
    return user.with_auth(kNeverStops, [&](const Authorization& auth) {
      const http::MultipartForm form{.texts = {{"description", "loud"}}};
      return user.request<json::Any>(
          {ApiEndpoint::Feedback, {auth.group_id, auth.endpoint_id}, auth.access_token}, form, kNeverStops);
    });
  };
  const UserError not_authenticated(UserError::UnknownError, "Not authenticated");
  // Returns nothing, so only the count of requests below shows that it sent none.
  user.update_endpoint_preferences({"voice", "unknown", "r", "User"}, kNeverStops);
  EXPECT_EQ(user.get_entitled_models_inner({"a"}, kNeverStops).error(), not_authenticated);
  EXPECT_EQ(user.submit_onboarding_form_inner({}, kNeverStops).error(), not_authenticated);
  EXPECT_EQ(send_feedback().error(), not_authenticated);
  EXPECT_THAT(client.server.requests(), SizeIs(0));

  ASSERT_TRUE(client.log_in());
  const auto models = user.get_entitled_models_inner({"a", "b"}, kNeverStops);
  ASSERT_TRUE(models);
  ASSERT_THAT(*models, SizeIs(2));
  EXPECT_EQ(models->back().ml_model_key, "b");
  // back() is the newest request, so this check has to come before the next call.
  EXPECT_EQ(client.server.requests().back().body, R"({"mlModelKeys":["a","b"]})");

  EXPECT_TRUE(send_feedback());
  // G1 and ep-1 come from the Authorization that with_auth hands to the lambda.
  EXPECT_EQ(client.server.requests().back().line(), "POST /api/v1/app/groups/G1/endpoint/ep-1/feedback");
  EXPECT_THAT(client.server.requests().back().body, HasSubstr("loud"));

  EXPECT_TRUE(user.submit_onboarding_form_inner({.first_name = "Ada"}, kNeverStops));
  // Set only after one form has been accepted. The refusal is in the body's success field, and its
  // message has to come back as the error.
  client.server.on("POST /api/v1/app/self-serve/leads",
                   Reply{.body = R"({"success":false,"message":"no seats","statusCode":200})"});
  EXPECT_EQ(user.submit_onboarding_form_inner({}, kNeverStops).error(),
            UserError(UserError::UnknownError, "no seats"));
}

}  // namespace
}  // namespace talvo_sdk::user::v3
