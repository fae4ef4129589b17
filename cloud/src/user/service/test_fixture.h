// A user service that is connected to a demo account, for this folder's tests.
#pragma once

#include <fmt/format.h>

#include <filesystem>
#include <string>
#include <vector>

#include "support/account_setup.h"
#include "user/service/user_service.h"

namespace talvo_sdk::user {

using Result = UserTrait::Result;

inline const std::stop_token kNeverStops;

struct Host : support::AccountSetup {
  ~Host() { runtime.shut_down(); }

  Result log_in() { return service.activate_user("G1", "u", false, kNeverStops); }
  Result log_out() { return service.deactivate_user({UserError::UnknownError, "bye"}, kNeverStops); }

  // What the host is told of all that has happened since the last call: "Activate true".
  std::vector<std::string> events() {
    std::vector<std::string> events;
    for (const std::string& message : take_messages()) {
      if (message.starts_with("PortalAuthUpdate")) continue;
      const bool success = message.find("success: true") != message.npos;
      events.push_back(fmt::format("{} {}", message.substr(0, message.find(' ')), success));
    }
    return events;
  }

  const std::filesystem::path models_dir = directory.path() / "models";
  const std::filesystem::path dynamic_dir = directory.path() / "dynamic";
  UserService service{runtime,
                      delivery,
                      types::enums::Environment::Staging,
                      services(),
                      {directory.path(), models_dir, dynamic_dir},
                      system_info,
                      messaging::Sender(queue)};
};

}  // namespace talvo_sdk::user
