// Looks values up in the JSON that the engine half reports. A value of the wrong kind counts as absent, and so does
// every key of what is no object.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "telemetry/events/records.h"
#include "utils/json/value.h"

namespace talvo_sdk::telemetry {

using Reported = std::optional<json::Value>;  // none when it is absent

// The last one, if the key stands there twice.
Reported member(const Reported& data, std::string_view key);

std::optional<std::string> get_string(const Reported& data, std::string_view key);
std::optional<bool> get_bool(const Reported& data, std::string_view key);

// What is absent is empty or zero. 15.0 is no unsigned number.
std::string get_optional_string(const Reported& data, std::string_view key);
bool get_optional_bool(const Reported& data, std::string_view key, bool otherwise);
double get_optional_f64(const Reported& data, std::string_view key);
std::uint64_t get_optional_u64(const Reported& data, std::string_view key);

// The members of "properties". One that is no text is empty.
Properties get_optional_properties(const Reported& data);

}  // namespace talvo_sdk::telemetry
