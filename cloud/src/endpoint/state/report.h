// The engine half wraps what it reports into a JSON object, beside members that are of no interest here:
//
//   read_report<PartialEndpointState>(R"({"eventType":"...","states":{...}})", "states");
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "utils/expected.h"
#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

// The last member with this key. None when the value is no object.
std::optional<json::Value> find_member(const json::Value& value, std::string_view key);

// The error, if any, tells whether the text, the key or its value is at fault.
std::optional<std::string> read_report(std::string_view text, std::string_view key, const json::Type& type,
                                       void* value);

template <typename T>
Expected<T, std::string> read_report(std::string_view text, std::string_view key) {
  T value;
  if (auto error = read_report(text, key, json::type_of<T>, &value)) {
    return Unexpected<std::string>(std::move(*error));
  }
  return value;
}

}  // namespace talvo_sdk::endpoint
