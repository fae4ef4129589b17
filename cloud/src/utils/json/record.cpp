// The loops that read, write and print every record by its table of fields.
#include "utils/json/record.h"

#include <algorithm>
#include <cctype>

#include <fmt/format.h>

namespace talvo_sdk::json {
namespace {

// "sizeInMb" is size_in_mb, "OSVersion" os_version.
std::string snake_case(std::string_view key) {
  const auto upper = [key](std::size_t at) { return at < key.size() && std::isupper(key[at]) != 0; };
  const auto lower = [key](std::size_t at) { return at < key.size() && std::islower(key[at]) != 0; };
  std::string name;
  for (std::size_t at = 0; at < key.size(); ++at) {
    const bool word_begins = at > 0 && upper(at) && (!upper(at - 1) || lower(at + 1));
    if (word_begins && key[at - 1] != '_') name += '_';
    name += static_cast<char>(std::tolower(key[at]));
  }
  return name;
}

}  // namespace

Field& Field::alias(std::string_view second_key) {
  other_key = second_key;
  return *this;
}

Field& Field::leave_out_empty() {
  not_when_empty = true;
  return *this;
}

Field& Field::shown_as_length() {
  shown = Shown::Length;
  return *this;
}

Field& Field::shown_without_query() {
  shown = Shown::WithoutQuery;
  return *this;
}

Field& Field::shown_as(std::string_view text) {
  stand_in = text;
  return *this;
}

Field& Fields::add(std::string_view key, void* member, const Type& type, Presence presence) {
  return fields_.emplace_back(Field{key, member, &type, presence});
}

void Fields::embed(const Fields& record) {
  for (const Field& field : record.fields_) {
    if (field.place != Place::DebugOnly) fields_.emplace_back(field).place = Place::Embedded;
  }
  only_object();
}

void Fields::array_may_end_here() {
  shortest_array_ =
      std::ranges::count_if(fields_, [](const Field& each) { return each.place != Place::DebugOnly; });
}

void Fields::read(const Value& in) {
  if (in.kind() == Kind::Object) {
    read_object(in);
  } else if (in.kind() == Kind::Array && array_form_) {
    read_array(in);
  } else {
    in.fail_type(fmt::format("struct {}", name_));
  }
}

void Fields::read_object(const Value& in) {
  std::vector<Value> others;
  for (const Value& member : in.members()) {
    Field* field = find(member.key());
    if (field == nullptr) {
      if (further_ != nullptr) others.push_back(member);
    } else if (field->found) {
      return member.fail(fmt::format("duplicate field `{}`", field->key));
    } else {
      field->found = member;
    }
  }
  read_found();
  for (const Place place : {Place::Own, Place::Embedded}) {
    for (const Field& field : fields_) {
      if (field.place == place && field.presence == Presence::Required && !field.found) {
        return in.fail(fmt::format("missing field `{}`", field.key));
      }
    }
  }
  for (const Value& member : others) read_further_(member, further_);
}

void Fields::read_array(const Value& in) {
  std::vector<Field*> places;
  for (Field& field : fields_) {
    if (field.place != Place::DebugOnly) places.push_back(&field);
  }
  const std::size_t size = in.elements().size();
  if (size > places.size() || size < shortest_array_.value_or(places.size())) {
    return in.fail(fmt::format("invalid length {}, expected struct {} with {} element{}", size, name_,
                               places.size(), places.size() == 1 ? "" : "s"));
  }
  std::size_t at = 0;
  for (const Value& element : in.elements()) places[at++]->found = element;
  read_found();
}

void Fields::read_found() {
  for (const Field& field : fields_) {
    if (!field.found || (field.presence == Presence::Optional && field.found->is_null())) continue;
    field.type->read(*field.found, field.member);
  }
}

Field* Fields::find(std::string_view key) {
  const auto field = std::find_if(fields_.begin(), fields_.end(), [key](const Field& each) {
    const bool named = each.key == key || (each.other_key == key && !key.empty());
    return named && each.place != Place::DebugOnly;
  });
  return field == fields_.end() ? nullptr : &*field;
}

void Fields::write(Writer& out) const {
  out.begin_object();
  for (const Field& field : fields_) {
    const bool left_out = field.not_when_empty && field.type->empty(field.member);
    if (left_out || field.place == Place::DebugOnly) continue;
    out.key(field.key);
    field.type->write(out, field.member);
  }
  if (further_ != nullptr) write_further_(out, further_);
  out.end_object();
}

void Fields::write_debug(DebugText& out) const {
  out.text += name_;
  std::string_view before = " { ";
  for (const Field& field : fields_) {
    if (field.place == Place::Embedded) continue;
    out.text += before;
    out.text += snake_case(field.key);
    out.text += ": ";
    if (!field.stand_in.empty()) {
      out.text += field.stand_in;
    } else {
      const Shown outer = std::exchange(out.shown, std::max(out.shown, field.shown));
      field.type->write_debug(out, field.member);
      out.shown = outer;
    }
    before = ", ";
  }
  if (before == ", ") out.text += " }";
}

}  // namespace talvo_sdk::json
