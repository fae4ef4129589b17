// Looks values up in the JSON that the engine half reports. A value of the wrong kind counts as absent, and so does
// every key of what is no object.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "telemetry/events/records.h"
#include "utils/json/json.h"

namespace talvo_sdk::telemetry {

// Null when it is absent.
const json::Any& member(const json::Any& data, const std::string& key);

std::optional<std::string> get_string(const json::Any& data, const std::string& key);
std::optional<bool> get_bool(const json::Any& data, const std::string& key);

// What is absent is empty or zero. 15.0 is no unsigned number.
std::string get_optional_string(const json::Any& data, const std::string& key);
bool get_optional_bool(const json::Any& data, const std::string& key, bool otherwise);
double get_optional_f64(const json::Any& data, const std::string& key);
std::uint64_t get_optional_u64(const json::Any& data, const std::string& key);

// The members of "properties". One that is no text is empty.
Properties get_optional_properties(const json::Any& data);

}  // namespace talvo_sdk::telemetry
