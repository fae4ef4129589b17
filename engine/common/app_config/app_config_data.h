// What the vendor's app-config document says: which headsets there are, by where their microphone sits.
#pragma once

#include <string>
#include <vector>

namespace talvo {

struct AppConfigData {
  std::vector<std::string> near_field_headsets;
  std::vector<std::string> far_field_headsets;

  bool operator==(const AppConfigData&) const = default;
};

}  // namespace talvo
