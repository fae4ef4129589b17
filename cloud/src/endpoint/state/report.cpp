// Finds the one member of a report that counts.
#include "endpoint/state/report.h"

#include <fmt/format.h>

namespace talvo_sdk::endpoint {

std::optional<json::Value> find_member(const json::Value& value, std::string_view key) {
  if (value.kind() != json::Kind::Object) return std::nullopt;
  std::optional<json::Value> found;
  for (const json::Value& member : value.members()) {
    // The search goes on to the end, so that a later duplicate wins: {"a":1,"a":2} gives 2.
    if (member.key() == key) found = member;
  }
  return found;
}

// The value must point to an object of the very type that the type argument describes, as the
// compiler can't check it through void*.
std::optional<std::string> read_report(std::string_view text, std::string_view key, const json::Type& type,
                                       void* value) {
  json::Document report(text);
  if (report.error()) return "Failed to parse JSON: " + report.error()->text;
  const std::optional<json::Value> member = find_member(report.root(), key);
  if (!member) return fmt::format("Missing '{}' field in JSON", key);
  type.read(*member, value);
  // Reading leaves its error in the document too, hence a second look at the same place.
  if (report.error()) return fmt::format("Failed to deserialize {}: {}", key, report.error()->text);
  return std::nullopt;
}

}  // namespace talvo_sdk::endpoint
