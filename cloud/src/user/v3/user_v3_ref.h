// What the account client knows, and the two locks that guard it.
//
// `mutex` guards what stands below it and is held for moments: never across a request or a call that waits.
//
// `refresh_lock` spans the renewal of a token, and whatever stores, loads or clears the credential; it is taken
// before `mutex`. Changes of the credential's ids need only `mutex`.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "endpoint/events/endpoint_telemetry_event.h"
#include "user/client/refresh_lock.h"
#include "user/credential/credential.h"
#include "user/v3/records/endpoint.h"
#include "user/v3/records/entitlements.h"
#include "user/v3/records/logins.h"
#include "user/v3/user_v3.h"
#include "utils/tasks/repeating_task.h"

namespace talvo_sdk::user::v3 {

struct UserV3::UserV3Ref {
  std::atomic<bool> is_activated = false;
  std::atomic<bool> is_confirmed = false;               // the user, in a row of refused heartbeats
  endpoint::EndpointTelemetryEvent endpoint_telemetry;  // guards itself

  RefreshLock refresh_lock;

  std::mutex mutex;

  // ---- The login
  std::uint64_t session = 0;  // counts logouts, by which a late reply knows that its user has gone
  CredentialStore credential_store;
  std::string endpoint_id;
  std::string api_key;  // renews the token of a login with one
  tasks::RepeatingTask heartbeat_task;

  // ---- From before the login
  std::optional<InstallerIdVerifyData> installer_data;
  std::optional<SendEmailPasscodeResponseData> email_otp_details;  // until the passcode has been verified

  // ---- What the service told last
  std::optional<EndpointDetails> endpoint_details;
  std::optional<EndpointPreferences> endpoint_preferences;
  std::optional<GroupEntitlementsData> entitlements;
  // By the keys that were asked for.
  std::map<std::vector<std::string>, std::vector<types::structs::EntitledModel>> entitled_models;
};

// Without a refresh token the credential has none either.
void set_tokens(UserCredential& credential, const IssuedTokens& tokens, const tasks::Clock& clock);

// A period from the group's settings. They may hold any number, and 0 stands for the usual period.
inline std::chrono::seconds sound_period(std::uint64_t seconds, std::chrono::seconds usual) {
  constexpr std::uint64_t kTenYears = 315'360'000;
  return seconds == 0 ? usual : std::chrono::seconds(std::min(seconds, kTenYears));
}

}  // namespace talvo_sdk::user::v3
