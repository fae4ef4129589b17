// The parts of types.h that need no template.
#include "utils/json/types.h"

#include <fmt/format.h>

#include "utils/text/unicode.h"

namespace talvo_sdk::json {
namespace {

// "`NC`", "`on` or `off`", "one of `a`, `b`, `c`"
std::string expectation(EnumNames names) {
  std::string list;
  for (std::size_t at = 0; at < names.size(); ++at) {
    if (at > 0) list += names.size() == 2 ? " or " : ", ";
    list += fmt::format("`{}`", names[at].text);
  }
  return names.size() > 2 ? "one of " + list : list;
}

}  // namespace

// A string, or an object whose one key is the text, with null as its value.
std::string_view enum_text(const Value& in) {
  if (in.kind() == Kind::Object && in.members().size() == 1) {
    const Value member = *in.members().begin();
    if (member.is_null()) return member.key();
  }
  return in.text();
}

int enum_value(const Value& in, std::string_view text, EnumNames names) {
  for (const EnumName& each : names) {
    if (each.text == text) return each.value;
  }
  in.fail(fmt::format("unknown variant `{}`, expected {}", text, expectation(names)));
  return names.front().value;
}

const EnumName& enum_name(int value, EnumNames names) {
  static constexpr EnumName kUnlisted(0, "?");
  for (const EnumName& each : names) {
    if (each.value == value) return each;
  }
  return kUnlisted;
}

void read_any(const Value& in, Any& value) {
  switch (in.kind()) {
    case Kind::Null:
      value = nullptr;
      break;
    case Kind::Boolean:
      value = in.boolean();
      break;
    case Kind::Negative:
      value = in.integer<std::int64_t>();
      break;
    case Kind::Natural:
      value = in.integer<std::uint64_t>();
      break;
    case Kind::Real:
      value = in.number();
      break;
    case Kind::Text:
      value = in.text();
      break;
    case Kind::Array:
      value = Any::array();
      for (const Value& element : in.elements()) read_any(element, value.emplace_back());
      break;
    case Kind::Object:
      value = Any::object();
      for (const Value& member : in.members()) read_any(member, value[std::string(member.key())]);
      break;
  }
}

void write_any(Writer& out, const Any& value) {
  switch (value.type()) {
    case Any::value_t::boolean:
      return out.boolean(value.get<bool>());
    case Any::value_t::number_integer:
      return out.integer(value.get<std::int64_t>());
    case Any::value_t::number_unsigned:
      return out.natural(value.get<std::uint64_t>());
    case Any::value_t::number_float:
      return out.number(value.get<double>());
    case Any::value_t::string:
      return out.text(value.get_ref<const std::string&>());
    case Any::value_t::array:
      out.begin_array();
      for (const Any& element : value) write_any(out, element);
      return out.end_array();
    case Any::value_t::object:
      out.begin_object();
      for (const auto& [key, member] : value.items()) {
        out.key(key);
        write_any(out, member);
      }
      return out.end_object();
    default:
      return out.null();
  }
}

std::string any_text(const Any& value) {
  if (value.is_null()) return {};
  if (value.is_string()) return value.get<std::string>();
  Writer out;
  write_any(out, value);
  return out.take();
}

void read_json(const Value& in, std::filesystem::path& value) {
  value = in.text();
}

void read_json(const Value& in, AnyText& value) {
  Any any;
  read_any(in, any);
  value.assign(any_text(any));
}

void write_path(Writer& out, const std::filesystem::path& value) {
  const bool valid = text::to_valid_utf8(value.native()) == value.native();
  if (!valid) out.fail("path contains invalid UTF-8 characters");
  out.text(value.native());
}

void write_debug(DebugText& out, std::string_view value) {
  if (out.shown == Shown::Length) {
    out.text += fmt::format("<{} bytes>", value.size());
  } else {
    const bool cut = out.shown == Shown::WithoutQuery;
    append_quoted(out.text, cut ? value.substr(0, value.find('?')) : value);
  }
}

void write_debug_any(DebugText& out, const Any& value) {
  Writer text;
  write_any(text, value);
  if (out.shown != Shown::Whole) return write_debug(out, text.take());
  out.text += text.take();
}

}  // namespace talvo_sdk::json
