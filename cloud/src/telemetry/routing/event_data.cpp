// Each getter asks for the kind first, since the JSON library throws otherwise.
#include "telemetry/routing/event_data.h"

namespace talvo_sdk::telemetry {

const json::Any& member(const json::Any& data, const std::string& key) {
  static const json::Any& absent = *new json::Any;  // never destroyed: the SDK's threads may outlive `main`
  const auto found = data.find(key);
  return found == data.end() ? absent : *found;
}

std::optional<std::string> get_string(const json::Any& data, const std::string& key) {
  const json::Any& value = member(data, key);
  return value.is_string() ? std::optional(value.get<std::string>()) : std::nullopt;
}

std::optional<bool> get_bool(const json::Any& data, const std::string& key) {
  const json::Any& value = member(data, key);
  return value.is_boolean() ? std::optional(value.get<bool>()) : std::nullopt;
}

std::string get_optional_string(const json::Any& data, const std::string& key) {
  return get_string(data, key).value_or("");
}

bool get_optional_bool(const json::Any& data, const std::string& key, bool otherwise) {
  return get_bool(data, key).value_or(otherwise);
}

double get_optional_f64(const json::Any& data, const std::string& key) {
  const json::Any& value = member(data, key);
  return value.is_number() ? value.get<double>() : 0;
}

std::uint64_t get_optional_u64(const json::Any& data, const std::string& key) {
  const json::Any& value = member(data, key);
  return value.is_number_unsigned() ? value.get<std::uint64_t>() : 0;
}

Properties get_optional_properties(const json::Any& data) {
  Properties texts;
  const json::Any& properties = member(data, "properties");
  if (!properties.is_object()) return texts;
  for (const auto& entry : properties.items())
    texts[entry.key()] = get_optional_string(properties, entry.key());
  return texts;
}

}  // namespace talvo_sdk::telemetry
