// The paths of all calls.
#include "user/v3/endpoints.h"

#include <cassert>

#include "utils/text/url_encoding.h"

namespace talvo_sdk::user::v3 {
namespace {

// "{}" stands for an id.
std::string_view path(ApiEndpoint endpoint) {
  // The placeholders have to match the ids that callers pass, in number and order.
  // EndpointPreferences has two: the group comes first, then the endpoint. Without a default
  // label, compilers that check enumerations can warn when a new call has no path.
  switch (endpoint) {
    case ApiEndpoint::InstallerVerify:
      return "/api/v1/app/installer/{}/verify";
    case ApiEndpoint::Authenticate:
      return "/api/v1/app/endpoint/authenticate";
    case ApiEndpoint::AutoActivation:
      return "/api/v1/app/endpoint/authenticate/auto-activation";
    case ApiEndpoint::Entitlements:
      return "/api/v1/app/groups/{}/entitlements";
    case ApiEndpoint::SdkEntitlements:
      return "/api/v1/sdk/groups/{}/entitlements";
    case ApiEndpoint::EntitledModels:
      return "/api/v1/groups/{}/get-entitled-models";
    case ApiEndpoint::ModelReleases:
      return "/api/v1/groups/{}/get-model-releases";
    case ApiEndpoint::EndpointDetails:
      return "/api/v2/app/endpoint/{}";
    case ApiEndpoint::EndpointPreferences:
      return "/api/v2/app/groups/{}/endpoint/{}/preferences";
    case ApiEndpoint::Heartbeat:
      return "/api/v1/app/groups/{}/endpoint/{}/heartbeat";
    case ApiEndpoint::SendEmailPasscode:
      return "/api/v1/app/endpoint/authenticate/email/send-passcode";
    case ApiEndpoint::VerifyEmailPasscode:
      return "/api/v1/app/endpoint/authenticate/email/verify-passcode";
    case ApiEndpoint::Feedback:
      return "/api/v1/app/groups/{}/endpoint/{}/feedback";
    case ApiEndpoint::OnboardingForm:
      return "/api/v1/app/self-serve/leads";
  }
  // Reached only with a value that is no enumerator.
  return "";
}

std::string_view path(IdentityEndpoint endpoint) {
  // None of these paths has a placeholder, which is why get_identity_url can append them unchanged
  // and has no error to return.
  switch (endpoint) {
    case IdentityEndpoint::UakRefresh:
      return "/oauth2/uak/refresh";
    case IdentityEndpoint::UakLogout:
      return "/oauth2/uak/logout";
    case IdentityEndpoint::Token:
      return "/oauth2/token";
    case IdentityEndpoint::TokenRevoke:
      return "/oauth2/token/revoke";
    case IdentityEndpoint::ApiKeyLogin:
      return "/oauth2/api-key/login";
  }
  return "";
}

}  // namespace

Expected<std::string, UserError> get_api_url(ApiEndpoint endpoint, const std::vector<std::string>& ids,
                                             const services::ServiceTable& services,
                                             types::enums::Environment environment) {
  std::string url = services.address(services::Service::Account, environment);
  std::string_view rest = path(endpoint);
  // For EndpointPreferences with the ids "7" and "5", the first round appends
  // "/api/v2/app/groups/7" and leaves "/endpoint/{}/preferences"; the second appends "/endpoint/5"
  // and leaves "/preferences".
  for (const std::string& id : ids) {
    const auto segment = text::encode_path_segment(id);
    if (!segment) return fail({UserError::UnknownError, "Invalid id"});
    // Only the unread rest of the template is searched, so braces within an id are never taken for
    // a placeholder.
    const std::size_t place = rest.find("{}");
    // Each id needs a placeholder of its own; debug builds stop here on a surplus id.
    assert(place != rest.npos);
    url.append(rest.substr(0, place)) += *segment;
    // The 2 is the length of "{}".
    rest.remove_prefix(place + 2);
  }
  // Appends what follows the last placeholder, or the whole path when the call has no ids.
  return url.append(rest);
}

std::string get_identity_url(IdentityEndpoint endpoint, const services::ServiceTable& services,
                             types::enums::Environment environment) {
  return services.address(services::Service::Identity, environment).append(path(endpoint));
}

}  // namespace talvo_sdk::user::v3
