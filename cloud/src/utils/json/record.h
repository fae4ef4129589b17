// The table of fields that a record gives of itself, and what is done with it: reading, writing and the debug
// text. How to write one is told in json.h.
//
// Nothing here is a template but the few lines that remember a member with its type; two hundred records
// share one loop for each purpose.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "utils/json/value.h"
#include "utils/json/writer.h"

namespace talvo_sdk::json {

// What the log shows in place of a secret.
inline constexpr std::string_view kRedacted = "\"***REDACTED***\"";

// How much of each text the log may show. The later, the less.
enum class Shown : std::uint8_t { Whole, WithoutQuery, Length };

// A text for the log, written by write_debug(DebugText&, value).
struct DebugText {
  std::string text;
  Shown shown = Shown::Whole;
};

// What the loops need to know of a member's type.
struct Type {
  void (*read)(const Value& in, void* value);
  void (*write)(Writer& out, const void* value);
  void (*write_debug)(DebugText& out, const void* value);
  bool (*empty)(const void* value);
};

template <typename T>
inline constexpr bool is_optional = false;
template <typename T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <typename T>
bool is_empty(const T& value) {
  if constexpr (is_optional<T>) return !value;
  if constexpr (requires { value.empty(); }) return value.empty();
  return false;
}

// For members that only the log shows. Their types need no JSON form.
template <typename T>
inline constexpr Type debug_type_of = {
    nullptr, nullptr,
    [](DebugText& out, const void* value) { write_debug(out, *static_cast<const T*>(value)); },
    [](const void* value) { return is_empty(*static_cast<const T*>(value)); }};

template <typename T>
inline constexpr Type type_of = {
    [](const Value& in, void* value) { read_json(in, *static_cast<T*>(value)); },
    [](Writer& out, const void* value) { write_json(out, *static_cast<const T*>(value)); },
    debug_type_of<T>.write_debug, debug_type_of<T>.empty};

// The members of an object in order, repeated keys included.
template <typename T>
struct Members : std::vector<std::pair<std::string, T>> {
  using std::vector<std::pair<std::string, T>>::vector;
};

enum class Presence : std::uint8_t { Required, Optional, Defaulted };
enum class Place : std::uint8_t { Own, Embedded, DebugOnly };

// One row of the table. The functions refine it: f.required("token", token).secret();
struct Field {
  // A second key that is read like the first, never written.
  Field& alias(std::string_view second_key);
  // Written only when there is something in it: not an absent optional, an empty text or an empty list.
  Field& leave_out_empty();
  // What the debug text shows in place of the value: for secrets, the length of texts, URLs up to their
  // query, or a text of your own.
  Field& secret() { return shown_as(kRedacted); }
  Field& shown_as_length();
  Field& shown_without_query();  // for URLs: what follows "?" may let anyone in who knows it
  Field& shown_as(std::string_view text);

  std::string_view key;
  void* member;
  const Type* type;
  Presence presence;
  Place place = Place::Own;
  std::string_view other_key = {};  // empty: none
  std::string_view stand_in = {};   // for the value in the debug text; empty: none
  Shown shown = Shown::Whole;
  bool not_when_empty = false;
  std::optional<Value> found = {};  // while reading
};

class Fields;

// The table of one record. It points into the record and changes nothing unless it is told to read.
template <typename T>
Fields fields_of(const T& record);

class Fields {
 public:
  explicit Fields(std::string_view record_name) : name_(record_name) {}

  // The key must be there.
  template <typename T>
  Field& required(std::string_view key, T& member) {
    static_assert(!is_optional<T>, "a member that may be absent is declared with optional()");
    return add(key, &member, type_of<T>, Presence::Required);
  }
  // Without the key, or with null, the member keeps the value that it was made with.
  template <typename T>
  Field& optional(std::string_view key, T& member) {
    return add(key, &member, type_of<T>, Presence::Optional);
  }
  // Without the key the member keeps the value that it was made with; null is refused.
  template <typename T>
  Field& defaulted(std::string_view key, T& member) {
    static_assert(!is_optional<T>, "a member that may be absent is declared with optional()");
    return add(key, &member, type_of<T>, Presence::Defaulted);
  }
  // Part of the debug text alone.
  template <typename T>
  Field& debug_only(std::string_view name, T& member) {
    Field& field = add(name, &member, debug_type_of<T>, Presence::Optional);
    field.place = Place::DebugOnly;
    return field;
  }

  // A record whose keys stand among this one's own. Only the debug text shows it as one value.
  template <typename T>
  void embedded(std::string_view name, T& record) {
    debug_only(name, record);
    embed(fields_of(record));
  }
  // All members whose key no field has, in their order.
  template <typename T>
  void further(std::string_view name, Members<T>& members) {
    debug_only(name, members);
    further_ = &members;
    read_further_ = [](const Value& in, void* list) {
      auto& member = static_cast<Members<T>*>(list)->emplace_back(in.key(), T());
      read_json(in, member.second);
    };
    write_further_ = [](Writer& out, const void* list) {
      for (const auto& [key, value] : *static_cast<const Members<T>*>(list)) out.member(key, value);
    };
    only_object();
  }

  // A record is also taken as an array of all its values in the order of the table. These change that: the
  // first stands between the fields that must be there and those that may be missing.
  void array_may_end_here();
  void only_object() { array_form_ = false; }

  void read(const Value& in);
  void write(Writer& out) const;
  void write_debug(DebugText& out) const;

 private:
  Field& add(std::string_view key, void* member, const Type& type, Presence presence);
  void embed(const Fields& record);
  Field* find(std::string_view key);
  void read_object(const Value& in);
  void read_array(const Value& in);
  void read_found();

  std::string_view name_;
  std::vector<Field> fields_;
  void* further_ = nullptr;
  void (*read_further_)(const Value& in, void* list) = nullptr;
  void (*write_further_)(Writer& out, const void* list) = nullptr;
  std::optional<std::size_t> shortest_array_;
  bool array_form_ = true;
};

// The record's own name, without namespaces and template arguments.
template <typename T>
constexpr std::string_view type_name() {
  std::string_view name = __PRETTY_FUNCTION__;  // "... type_name() [with T = a::b::Name; ...]"
  name.remove_prefix(name.find("T = ") + 4);
  name = name.substr(0, name.find_first_of("<;]"));
  return name.substr(name.rfind(':') + 1);
}

template <typename T>
Fields fields_of(const T& record) {
  Fields fields(type_name<T>());
  const_cast<T&>(record).fields(fields);
  return fields;
}

}  // namespace talvo_sdk::json
