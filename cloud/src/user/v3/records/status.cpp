// The names and JSON texts of both.
#include "user/v3/records/status.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {

json::EnumNames json_names(Status) {
  using enum Status;
  static constexpr json::EnumName names[] = {{Active, "Active", "active"},
                                             {Inactive, "Inactive", "inactive"}};
  return names;
}

json::EnumNames json_names(ActivatedStatus) {
  using enum ActivatedStatus;
  static constexpr json::EnumName names[] = {{Activated, "Activated", "activated"},
                                             {Deactivated, "Deactivated", "deactivated"}};
  return names;
}

}  // namespace talvo_sdk::user::v3
