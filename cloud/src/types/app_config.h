// Which ways to log in an installation of the application offers.
#pragma once

#include <string>
#include <vector>

#include "types/enums.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::types::structs {

struct AuthMetadata {
  std::string idp_id;  // the identity provider

  void fields(json::Fields& f);
};

struct AuthConfig {
  enums::AuthenticationMechanism mode = enums::AuthenticationMechanism::Unknown;
  AuthMetadata metadata;

  void fields(json::Fields& f);
};

struct AppConfig {
  std::vector<AuthConfig> default_authentication_modes;
  AuthConfig endpoint_authentication_mode;  // the one for this machine

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::types::structs
