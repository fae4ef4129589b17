// What the engine half reports of the sound that it has processed:
//
//   {"usage":{"streams":[{"streamId":"s","modelType":"nc","durationUs":2500000}]}}
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "endpoint/error/endpoint_error.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::endpoint {

struct RawStreamUsage {
  std::string stream_id;
  std::string feature_key;
  std::string parent_feature_key;
  std::string model_type;
  std::uint64_t duration_us = 0;  // since the stream began
  bool ended = false;

  void fields(json::Fields& f);
};

// One bad stream fails the whole report.
Expected<std::vector<RawStreamUsage>, EndpointError> parse_raw_usage(std::string_view text);

}  // namespace talvo_sdk::endpoint
