// Each getter asks for the kind first, since a value of another kind would fail the whole read.
#include "telemetry/routing/event_data.h"

namespace talvo_sdk::telemetry {

using json::Kind;
using json::Value;

Reported member(const Reported& data, std::string_view key) {
  Reported found;
  if (!data || data->kind() != Kind::Object) return found;
  for (const Value& member : data->members())
    if (member.key() == key) found = member;
  return found;
}

std::optional<std::string> get_string(const Reported& data, std::string_view key) {
  const auto value = member(data, key);
  if (!value || value->kind() != Kind::Text) return std::nullopt;
  return std::string(value->text());
}

std::optional<bool> get_bool(const Reported& data, std::string_view key) {
  const auto value = member(data, key);
  if (!value || value->kind() != Kind::Boolean) return std::nullopt;
  return value->boolean();
}

std::string get_optional_string(const Reported& data, std::string_view key) {
  return get_string(data, key).value_or("");
}

bool get_optional_bool(const Reported& data, std::string_view key, bool otherwise) {
  return get_bool(data, key).value_or(otherwise);
}

double get_optional_f64(const Reported& data, std::string_view key) {
  const auto value = member(data, key);
  const Kind kind = value ? value->kind() : Kind::Null;
  const bool is_number = kind == Kind::Negative || kind == Kind::Natural || kind == Kind::Real;
  return is_number ? value->number() : 0;
}

std::uint64_t get_optional_u64(const Reported& data, std::string_view key) {
  const auto value = member(data, key);
  return value && value->kind() == Kind::Natural ? value->integer<std::uint64_t>() : 0;
}

Properties get_optional_properties(const Reported& data) {
  Properties texts;
  const auto properties = member(data, "properties");
  if (!properties || properties->kind() != Kind::Object) return texts;
  for (const Value& property : properties->members()) {
    const bool is_text = property.kind() == Kind::Text;
    texts[std::string(property.key())] = is_text ? property.text() : "";
  }
  return texts;
}

}  // namespace talvo_sdk::telemetry
