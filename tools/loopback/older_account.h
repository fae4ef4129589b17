// A workspace of the older account service in working order: what that service answers from the verification
// of an installer to the logout. Any agent of the workspace may log in.
//
//   OlderAccount account("42");
//   account.agent["appConfig"]["autoEnableTalvoOnLaunch"] = true;
//   account.serve(server);
//
// The SDK asks this service only when the current one doesn't know the user, see DemoAccount::older_group.
#pragma once

#include <map>
#include <string>

#include <nlohmann/json.hpp>

#include "loopback/demo_account.h"

namespace loopback {

struct OlderAccount {
  explicit OlderAccount(std::string workspace_key = "OLD");

  // Answers for this workspace from now on, with copies of what is set here.
  void serve(Server& server) const;

  // The reply to a login, and to the renewal of its tokens.
  nlohmann::json login(const std::string& login_id) const;

  std::string workspace_key;
  std::string model_type = "NC";  // the agents' one product

  // What logins and renewals hand out. Empty stands for a new one each time, good for an hour or a month.
  std::string access_token;
  std::string refresh_token;

  // The records, as the service sends them.
  nlohmann::json agent;  // number 5 of workspace 9, with the login id that is asked for
  nlohmann::json app;    // the newest application

  std::map<std::string, ModelFile> models;  // under "at", "ncIn" and "ncOut"
};

}  // namespace loopback
