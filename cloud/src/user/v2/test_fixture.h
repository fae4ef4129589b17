// A client that is connected to the workspace "42" of the older service, for this folder's tests.
#pragma once

#include <gtest/gtest.h>

#include <list>
#include <string>

#include "loopback/older_account.h"
#include "support/account_setup.h"
#include "support/files.h"
#include "user/v2/user_v2.h"

namespace talvo_sdk::user::v2 {

// Sets up a client of the older service against a loopback server, with shortcuts to log it in,
// log it out and read what it sent. The order of the members matters: the directories stand before
// the client, whose constructor reads them. A test calls log_in, which runs the login and then
// sets the activation flag as an owner has to.
inline const std::stop_token kNeverStops;
inline const std::string kAuthenticate = "POST /api/agents/authenticate";
inline const std::string kPreferences = "PATCH /api/agents/5/preferences";
inline const std::string kProxyConfig = "GET /api/workspaces/9/proxy-config";

struct ConnectedClient : support::AccountSetup {
  // The client is already built when this body runs. Its constructor sends nothing and opens no
  // file, so the model file and the served workspace are still in time for the first login.
  ConnectedClient() {
    support::write_file(directories.model_dir / "AT2.1.OV.hdf5");
    workspace.serve(server);
  }
  // The body runs before the members are destroyed, so the runtime shuts down while the clients
  // that its tasks use still exist.
  ~ConnectedClient() { runtime.shut_down(); }

  UserV2::Activation log_in() {
    auto login = user.activate_user_inner("42", "7", types::enums::AuthenticationMechanism::UserActivationKey,
                                          false, kNeverStops);
    // The flag follows the result, so a failed login also clears what an earlier one has set.
    user.set_is_activated(login.has_value());
    return login;
  }

  void log_out() {
    const UserError reason(UserError::UnknownError, "bye");
    EXPECT_TRUE(user.deactivate_user_inner(
        reason, [] {}, kNeverStops));
  }

  // The client of an SDK that starts later in the same process, on the same directories.
  UserV2& successor() {
    // A list doesn't move its elements, so references to earlier successors stay valid.
    return others.emplace_back(runtime, delivery, kEnvironment, services(), directories, system_info,
                               messaging::Sender(queue));
  }

  nlohmann::json body_of(const std::string& pattern, std::size_t nth = 1) const {
    return nlohmann::json::parse(server.wait_for(pattern, nth).body);
  }

  static constexpr auto kEnvironment = types::enums::Environment::Staging;

  loopback::OlderAccount workspace{"42"};
  const Directories directories{directory.path(), directory.path() / "models", directory.path() / "dynamic"};
  UserV2 user{
      runtime, delivery, kEnvironment, services(), directories, system_info, messaging::Sender(queue)};
  std::list<UserV2> others;
};

// "ok", or the error's text.
template <typename Value>
std::string outcome_of(const Expected<Value, UserError>& result) {
  return result ? "ok" : result.error().text();
}

}  // namespace talvo_sdk::user::v2
