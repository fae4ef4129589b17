// What the engine half hands over when it starts the cloud half, logs a user in or sends a form.
#pragma once

#include <string>
#include <vector>

#include "types/enums.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::types::structs {

struct SdkInitConfig {
  enums::Environment env = enums::Environment::Production;
  std::string logs_dir;
  std::string config_dir;      // the database's folder
  std::string model_dir;       // models that came with the application
  std::string dyn_models_dir;  // downloaded models
};

// The result of a login that the host ran with an identity provider.
struct OAuth2Config {
  enums::AuthenticationMechanism mechanism = enums::AuthenticationMechanism::Unknown;
  std::string code;
  std::string code_verifier;
  std::string audience;
  std::string redirect_uri;
};

// Filled in after a first login.
struct OnboardingForm {
  std::string first_name;
  std::string last_name;
  std::string organization_name;
  std::string designation;
  std::string headcount_range;  // "11-50"; the account service is sent "11_50"
  std::vector<std::string> industry;
  std::vector<std::string> interested_features;

  void fields(json::Fields& f);
};

void write_json(json::Writer& out, const OnboardingForm& form);

}  // namespace talvo_sdk::types::structs
