// What the older account client knows, and the three locks that guard it. They are taken in this order.
//
// `refresh_lock` spans the renewal of a token, and whatever stores, loads or clears the credential.
// `store_mutex` spans the work on the database, so that what is stored last is also the newest.
// `mutex` guards what stands below it and is held for moments: never across a request or a statement.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "user/client/refresh_lock.h"
#include "user/preference_store/preference_store.h"
#include "user/v2/user_v2.h"
#include "utils/tasks/repeating_task.h"

namespace talvo_sdk::user::v2 {

struct UserV2::UserV2Ref {
  // None without a credential or without a record. With `mutex` held.
  std::optional<AuthInfo> auth_info() const {
    const auto& credential = credential_store.value;
    if (!credential || !user_info) return {};
    return AuthInfo{user_info->login_id, user_info->workspace_key, credential->access_token.text(),
                    user_info->agent_info.agent_id, user_info->agent_info.workspace_id};
  }

  std::atomic<bool> is_activated = false;

  RefreshLock refresh_lock;

  std::mutex store_mutex;
  PreferenceStore record_store;

  std::mutex mutex;
  CredentialStore credential_store;  // its user is the login id, its group the workspace key
  std::optional<UserV2Info> user_info;
  std::optional<InstallerIdVerifyResponse> installer_verification;
  tasks::RepeatingTask heartbeat_task;
  tasks::Task telemetry_promotion;
};

inline Unexpected<UserError> user_info_not_found() {
  return fail({UserError::UnknownError, "User info not found"});
}

// Both tokens of this service are web tokens.
Expected<void, UserError> set_tokens(UserCredential& credential, const UserActivateResponse& reply,
                                     const tasks::Clock& clock);

}  // namespace talvo_sdk::user::v2
