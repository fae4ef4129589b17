// The calls of the account service and of its identity service, and where they go.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "services/services.h"
#include "types/enums.h"
#include "types/user_error.h"
#include "utils/expected.h"

namespace talvo_sdk::user::v3 {

// Beside each call stand the ids that its path names.
enum class ApiEndpoint : std::uint8_t {
  InstallerVerify,  // installer
  Authenticate,
  AutoActivation,
  Entitlements,         // group
  SdkEntitlements,      // group; for logins with an API key
  EntitledModels,       // group
  ModelReleases,        // group
  EndpointDetails,      // endpoint
  EndpointPreferences,  // group, endpoint
  Heartbeat,            // group, endpoint
  SendEmailPasscode,
  VerifyEmailPasscode,
  Feedback,  // group, endpoint
  OnboardingForm,
};

enum class IdentityEndpoint : std::uint8_t { UakRefresh, UakLogout, Token, TokenRevoke, ApiKeyLogin };

// Whatever an id holds, it stays one segment of the path. "." and ".." can't, and fail.
Expected<std::string, UserError> get_api_url(ApiEndpoint endpoint, const std::vector<std::string>& ids,
                                             const services::ServiceTable& services,
                                             types::enums::Environment environment);

std::string get_identity_url(IdentityEndpoint endpoint, const services::ServiceTable& services,
                             types::enums::Environment environment);

}  // namespace talvo_sdk::user::v3
