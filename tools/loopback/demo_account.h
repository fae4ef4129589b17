// A customer's account in working order: what the identity, account, dashboard and event services answer on
// the whole road from login to logout. Any key, user or passcode may log in.
//
//   Server server;
//   DemoAccount account;
//   account.settings["hbFrequencyInSeconds"] = 3;
//   account.serve(server);
//
// Afterwards a test replaces single replies:
//
//   server.on("GET /api/v1/sdk/groups/G1/entitlements", Reply{.status = 500});
#pragma once

#include <map>
#include <string>

#include <nlohmann/json.hpp>

#include "loopback/server.h"

namespace loopback {

// A model file that a service offers.
struct ModelFile {
  std::string name;  // "OB-NC3.0.ONNX.hdf5"; it is served as "GET /models/NAME"
  std::string content;

  // Serves the file, and gives a signed link to it.
  std::string serve(Server& server) const;
};

struct DemoAccount {
  explicit DemoAccount(std::string endpoint_id = "ep-1", std::string group_id = "G1");

  // Answers for this account from now on, with copies of what is set here. When an account that is in use
  // changes, give the changed record a new "lastUpdatedAt" and serve it again: the next heartbeat tells.
  void serve(Server& server) const;

  std::string endpoint_id;
  std::string group_id;
  std::string group_name = "Demo Group";
  // The one group whose users can't log in by key: it is still with the older service (older_account.h).
  std::string older_group = "OLD";

  // What logins and renewals hand out. An empty access token stands for a new one each time, good for an
  // hour. With an API key a renewal is another login: the first one after serve() counts as the login.
  std::string access_token;
  std::string renewed_access_token;
  std::string refresh_token = "r1";
  std::string refresh_token_expires_at = "2099-01-01T00:00:00Z";

  // The records, as the services send them.
  nlohmann::json details;      // who the user is
  nlohmann::json preferences;  // what the user switched on
  nlohmann::json features;     // what the group may use
  nlohmann::json settings;     // how the group uses it
  nlohmann::json calls;        // the user's past calls

  // The released models, by their versions. The SDK asks for those that the settings name:
  //
  //   account.settings["ncConfiguration"]["outboundModelVersion"] = "3.0";
  //   account.releases["3.0"] = {"OB-NC3.0.ONNX.hdf5", content};
  std::map<std::string, ModelFile> releases;
};

}  // namespace loopback
