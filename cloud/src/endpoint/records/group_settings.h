// Whom the endpoint's events come from.
#pragma once

#include <string>

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::endpoint {

struct EndpointInfo {
  std::string user_id;
  std::string name;

  void fields(json::Fields& f);
};

struct EpGroupInfo {
  std::string id;
  std::string name;

  void fields(json::Fields& f);
};

struct AppInfo {
  std::string model;
  std::string version;

  void fields(json::Fields& f);
};

struct SdkInfo {
  std::string platform;
  std::string version;

  void fields(json::Fields& f);
};

// Without a user all texts are empty.
struct GroupSettings {
  EndpointInfo endpoint;
  EpGroupInfo group;
  AppInfo app;
  std::string group_timezone;
  std::string bearer_token;
};

}  // namespace talvo_sdk::endpoint
