// The fields of a stored login, and the name that it is stored under.
#include "user/credential/credential.h"

#include "utils/json/json.h"

namespace talvo_sdk::user {

void UserCredential::fields(json::Fields& f) {
  f.required("compatVersion", compat_version);
  f.required("environment", environment);
  f.required("authenticationMechanism", authentication_mechanism);
  f.required("userId", user_id);
  f.required("email", email).shown_as("***");
  f.required("groupId", group_id);
  f.required("accountId", account_id);
  f.required("accessToken", access_token);
  f.defaulted("clockLag", clock_lag);
  f.optional("refreshToken", refresh_token);
}

void UserCredential::set_access_token(auth_token::AuthToken token, const tasks::Clock& clock) {
  clock_lag = token.clock_lag(clock);
  access_token = std::move(token);
}

std::int64_t UserCredential::seconds_until_expiry(const tasks::Clock& clock) const {
  return access_token.seconds_until_expiry(clock) - clock_lag;
}

void UserCredential::expire_access_token(const tasks::Clock& clock) {
  clock_lag = access_token.seconds_until_expiry(clock);
}

CredentialStore credential_store(const std::string& user_name) {
  return {user_name, "Talvo Safe Storage"};
}

}  // namespace talvo_sdk::user
