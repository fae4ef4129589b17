// The fields of the records that name an event's sender.
#include "endpoint/records/group_settings.h"

#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

void EndpointInfo::fields(json::Fields& f) {
  f.required("userId", user_id);
  f.required("name", name);
}

void EpGroupInfo::fields(json::Fields& f) {
  f.required("id", id);
  f.required("name", name);
}

void AppInfo::fields(json::Fields& f) {
  f.required("model", model);
  f.required("version", version);
}

void SdkInfo::fields(json::Fields& f) {
  f.required("platform", platform);
  f.required("version", version);
}

}  // namespace talvo_sdk::endpoint
