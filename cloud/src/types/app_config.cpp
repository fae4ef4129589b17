// The fields of the login configuration.
#include "types/app_config.h"

#include "utils/json/json.h"

namespace talvo_sdk::types::structs {

void AuthMetadata::fields(json::Fields& f) {
  f.defaulted("idpId", idp_id);
}

void AuthConfig::fields(json::Fields& f) {
  f.defaulted("mode", mode);
  f.defaulted("metadata", metadata);
}

void AppConfig::fields(json::Fields& f) {
  f.required("defaultAuthenticationModes", default_authentication_modes);
  f.required("endpointAuthenticationMode", endpoint_authentication_mode);
}

}  // namespace talvo_sdk::types::structs
