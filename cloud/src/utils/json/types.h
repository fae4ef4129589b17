// How values of each type are read, written and shown in the log: read_json, write_json and write_debug for
// the plain types, their containers, enumerations and records. Other types bring their own three, see json.h.
#pragma once

#include <concepts>
#include <filesystem>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include <nlohmann/json.hpp>

#include "utils/json/record.h"

namespace talvo_sdk::json {

// Any JSON value, objects ordered by key.
using Any = nlohmann::json;

// The text of any JSON value: null gives the empty text, what isn't a string its JSON text.
std::string any_text(const Any& value);

// A text that is read from any JSON value in this way.
struct AnyText : std::string {
  using std::string::string;
};

// One value of an enumeration: its name for the log and its JSON text, by default the same. A value may have
// further rows: their texts are read too, the first one is written.
struct EnumName {
  template <typename Enum>
  constexpr EnumName(Enum value, std::string_view name, std::string_view text)
      : value(static_cast<int>(value)), name(name), text(text) {}
  template <typename Enum>
  constexpr EnumName(Enum value, std::string_view name) : EnumName(value, name, name) {}

  int value;
  std::string_view name, text;
};
using EnumNames = std::span<const EnumName>;

template <typename T>
concept Boolean = std::same_as<T, bool>;
template <typename T>
concept Integer = std::integral<T> && !Boolean<T>;
template <typename T>
concept NamedEnum = std::is_enum_v<T> && requires(T value) {
  json_names(value);
};
template <typename T>
concept Record = requires(T& record, Fields& fields) {
  record.fields(fields);
};
template <typename T>
concept Keyed = requires(const T& map) {  // std::map and Members
  std::string_view(map.begin()->first);
  map.begin()->second;
};

const EnumName& enum_name(int value, EnumNames names);

// ---- Reading

// The text is that of `in` or its key. A text that no value has fails the read.
int enum_value(const Value& in, std::string_view text, EnumNames names);
std::string_view enum_text(const Value& in);
void read_any(const Value& in, Any& value);

template <Boolean T>
void read_json(const Value& in, T& value) {
  value = in.boolean();
}

template <Integer T>
void read_json(const Value& in, T& value) {
  value = in.integer<T>();
}

inline void read_json(const Value& in, double& value) {
  value = in.number();
}
inline void read_json(const Value& in, std::string& value) {
  value = in.text();
}
void read_json(const Value& in, std::filesystem::path& value);
void read_json(const Value& in, AnyText& value);

template <std::same_as<Any> T>  // nothing that merely converts to it
void read_json(const Value& in, T& value) {
  read_any(in, value);
}

template <NamedEnum T>
void read_json(const Value& in, T& value) {
  value = static_cast<T>(enum_value(in, enum_text(in), json_names(value)));
}

template <Record T>
void read_json(const Value& in, T& record) {
  fields_of(record).read(in);
}

template <typename T>
void read_json(const Value& in, std::optional<T>& value) {
  value.reset();
  if (!in.is_null()) read_json(in, value.emplace());
}

template <typename T>
void read_json(const Value& in, std::vector<T>& list) {
  list.clear();
  for (const Value& element : in.elements()) read_json(element, list.emplace_back());
}

template <typename T>
void read_json(const Value& in, Members<T>& members) {
  members.clear();
  for (const Value& member : in.members()) {
    read_json(member, members.emplace_back(member.key(), T()).second);
  }
}

template <typename T>  // of a repeated key the last value counts
void read_json(const Value& in, std::map<std::string, T>& map) {
  map.clear();
  Members<T> members;
  read_json(in, members);
  for (auto& [key, value] : members) map.insert_or_assign(std::move(key), std::move(value));
}

// A variant is written as the bare value that it holds. That doesn't tell how to read it.
template <typename... T>
void read_json(const Value& in, std::variant<T...>&) {
  in.fail("a value of several types can only be written");
}

// ---- Writing

void write_any(Writer& out, const Any& value);
void write_path(Writer& out, const std::filesystem::path& value);  // fails unless the path is UTF-8

template <Boolean T>
void write_json(Writer& out, T value) {
  out.boolean(value);
}

template <Integer T>
void write_json(Writer& out, T value) {
  std::is_signed_v<T> ? out.integer(value) : out.natural(value);
}

inline void write_json(Writer& out, double value) {
  out.number(value);
}
inline void write_json(Writer& out, std::string_view value) {
  out.text(value);
}

template <std::same_as<std::filesystem::path> T>  // no text that merely converts to it
void write_json(Writer& out, const T& value) {
  write_path(out, value);
}

template <std::same_as<Any> T>
void write_json(Writer& out, const T& value) {
  write_any(out, value);
}

template <NamedEnum T>
void write_json(Writer& out, T value) {
  out.text(enum_name(static_cast<int>(value), json_names(value)).text);
}

template <Record T>
void write_json(Writer& out, const T& record) {
  fields_of(record).write(out);
}

template <typename T>
void write_json(Writer& out, const std::optional<T>& value) {
  value ? write_json(out, *value) : out.null();
}

template <typename T>
void write_json(Writer& out, const std::vector<T>& list) {
  out.begin_array();
  for (const T& element : list) write_json(out, element);
  out.end_array();
}

template <Keyed T>
void write_json(Writer& out, const T& map) {
  out.begin_object();
  for (const auto& [key, value] : map) out.member(key, value);
  out.end_object();
}

template <typename... T>
void write_json(Writer& out, const std::variant<T...>& value) {
  std::visit([&out](const auto& held) { write_json(out, held); }, value);
}

// ---- The text for the log

void write_debug_any(DebugText& out, const Any& value);

template <Boolean T>
void write_debug(DebugText& out, T value) {
  out.text += value ? "true" : "false";
}

template <Integer T>
void write_debug(DebugText& out, T value) {
  out.text += std::to_string(value);
}

inline void write_debug(DebugText& out, double value) {
  append_number(out.text, value);
}
void write_debug(DebugText& out, std::string_view value);

template <std::same_as<std::filesystem::path> T>
void write_debug(DebugText& out, const T& value) {
  write_debug(out, value.native());
}

template <std::same_as<Any> T>
void write_debug(DebugText& out, const T& value) {
  write_debug_any(out, value);
}

template <NamedEnum T>
void write_debug(DebugText& out, T value) {
  out.text += enum_name(static_cast<int>(value), json_names(value)).name;
}

template <Record T>
void write_debug(DebugText& out, const T& record) {
  fields_of(record).write_debug(out);
}

template <typename T>
void write_debug(DebugText& out, const std::optional<T>& value) {
  out.text += value ? "Some(" : "None";
  if (!value) return;
  write_debug(out, *value);
  out.text += ")";
}

template <typename T>
void write_debug(DebugText& out, const std::vector<T>& list) {
  std::string_view before = "[";
  for (const T& element : list) {
    out.text += std::exchange(before, ", ");
    write_debug(out, element);
  }
  out.text += list.empty() ? "[]" : "]";
}

template <Keyed T>
void write_debug(DebugText& out, const T& map) {
  std::string_view before = "{";
  for (const auto& [key, value] : map) {
    out.text += std::exchange(before, ", ");
    write_debug(out, key);
    out.text += ": ";
    write_debug(out, value);
  }
  out.text += map.empty() ? "{}" : "}";
}

template <typename... T>
void write_debug(DebugText& out, const std::variant<T...>& value) {
  std::visit([&out](const auto& held) { write_debug(out, held); }, value);
}

}  // namespace talvo_sdk::json
