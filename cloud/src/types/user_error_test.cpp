// What the host is told of errors.
#include "types/user_error.h"

#include <gtest/gtest.h>

namespace talvo_sdk::user {
namespace {

using types::enums::SdkErrorKind;

TEST(UserError, TellsTheHostTextAndCategory) {
  const struct {
    UserError error;
    std::string_view text;
    SdkErrorKind category;
  } cases[] = {
      {UserError::SessionExpired, "Your session has expired, sign in again", SdkErrorKind::SessionExpired},
      {UserError::InvalidCredentials, "Invalid Credentials", SdkErrorKind::UserNotFound},
      {UserError::ServerDown, "Server Down", SdkErrorKind::ServerUnreachable},
      {UserError::NoCachedCredentials, "No cached credentials found", SdkErrorKind::NoCredentials},
      {{UserError::AuthenticationRequired, "Use {SSO}"}, "Use {SSO}", SdkErrorKind::AuthenticationFailed},
      {{UserError::Sha256ValidationFailed, "/m/f"},
       "SHA256 validation failed for file /m/f",
       SdkErrorKind::UnknownFailure},
      {{UserError::UnknownError, "x"}, "Unknown error:'x' occurred", SdkErrorKind::UnknownFailure},
  };
  for (const auto& [error, text, category] : cases) {
    const types::structs::SdkResult result = user_error_to_sdk_result(error);
    EXPECT_FALSE(result.success);
    EXPECT_EQ(result.message, text);
    EXPECT_EQ(result.error_type, category) << text;
  }
}

TEST(UserError, FollowsFromTheStatus) {
  EXPECT_EQ(map_http_to_user_error(400), UserError::UserDisabled);
  EXPECT_EQ(map_http_to_user_error(401), UserError::SessionExpired);
  EXPECT_EQ(map_http_to_user_error(403), UserError::SessionExists);
  EXPECT_EQ(map_http_to_user_error(404), UserError::InvalidCredentials);
  EXPECT_EQ(map_http_to_user_error(599), UserError::ServerDown);
  EXPECT_EQ(map_http_to_user_error(402), UserError(UserError::UnknownError, "Payment Required"));
  EXPECT_EQ(map_http_to_user_error(600), UserError(UserError::UnknownError, "Unknown Http Error"));
}

}  // namespace
}  // namespace talvo_sdk::user
