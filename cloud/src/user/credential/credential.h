// What is kept of a login, so that the user can come back without doing it again.
//
//   CredentialStore store = credential_store(system_info.user.user_name);
//   if (store.load()) use(store.value->access_token);
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "types/enums.h"
#include "utils/auth_token/auth_token.h"
#include "utils/keychain/keychain.h"

namespace talvo_sdk::user {

struct UserCredential {
  // Tells which account service the login was made with.
  static constexpr std::uint32_t kOlderService = 2;
  static constexpr std::uint32_t kCurrentService = 3;

  std::uint32_t compat_version = kCurrentService;
  types::enums::Environment environment = types::enums::Environment::Production;
  types::enums::AuthenticationMechanism authentication_mechanism =
      types::enums::AuthenticationMechanism::Unknown;
  std::string user_id;
  std::string email;
  std::string group_id;
  std::string account_id;
  auth_token::AuthToken access_token;
  // By how many seconds this machine's clock was behind the service's when the access token came.
  std::int64_t clock_lag = 0;
  std::optional<auth_token::AuthToken> refresh_token;

  void fields(json::Fields& f);

  // Takes a token that the service has just issued.
  void set_access_token(auth_token::AuthToken token, const tasks::Clock& clock);
  // What is left of the access token by the service's clock.
  std::int64_t seconds_until_expiry(const tasks::Clock& clock) const;
  // For a service that doesn't take the access token any more: it has expired, whatever this clock says.
  void expire_access_token(const tasks::Clock& clock);
};

using CredentialStore = keychain::KeychainStore<UserCredential>;

// The one entry of this user of the machine.
CredentialStore credential_store(const std::string& user_name);

}  // namespace talvo_sdk::user
