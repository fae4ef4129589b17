// Reads and writes JSON, strictly, and gives every record a text for the log.
//
// A record lists its fields once. Reader, writer and debug text follow from the list:
//
//   enum class Platform { Windows, Linux };
//   inline json::EnumNames json_names(Platform) {
//     static constexpr json::EnumName names[] = {{Platform::Windows, "Windows", "win"},
//                                                {Platform::Linux, "Linux", "linux"}};
//     return names;
//   }
//
//   struct Download {
//     std::string url;
//     Platform platform = Platform::Windows;
//     std::int32_t size_in_mb = 0;
//     std::optional<std::string> sha256;
//     std::string token;
//
//     void fields(json::Fields& f) {
//       f.required("url", url);
//       f.required("platform", platform);
//       f.defaulted("sizeInMb", size_in_mb);
//       f.optional("sha256", sha256);
//       f.required("token", token).secret();
//     }
//   };
//
//   Expected<Download, json::Error> download =
//       json::read<Download>(R"({"url":"u","platform":"linux","token":"t"})");
//   json::write(*download);  // {"url":"u","platform":"linux","sizeInMb":0,"sha256":null,"token":"t"}
//   json::debug(*download);  // Download { url: "u", platform: Linux, ..., token: "***REDACTED***" }
//
// record.h tells what else fields() can say. When many files include a record, its fields() is better defined
// in a .cpp file: it then compiles once.
//
// Reading is strict:
//   - Keys are compared exactly. A key that no field has is skipped with its value. A key that stands twice
//     fails the read, and so does a required key that is missing.
//   - Types are exact: no number for a string, no fraction for an integer. Only optional fields take null.
//   - A record may also be given as an array of all its values.
//   - One fault anywhere fails the whole read; there are no half-filled records.
//
// A member can be a bool, integer, double, std::string, std::filesystem::path, an enumeration with
// json_names, a record, json::Any or json::AnyText, and a std::optional, std::vector, std::map<std::string,
// T> or json::Members<T> of these. A std::variant of them can be written. Any other type brings three
// functions in its own namespace, as times::Instant and text::Version do:
//
//   void read_json(const json::Value& in, Color& color) {
//     if (const auto parsed = Color::parse(in.text())) color = *parsed;
//     else in.fail("not a colour");  // without the text: any value may be a secret
//   }
//   void write_json(json::Writer& out, const Color& color) { out.text(color.text()); }
//   void write_debug(json::DebugText& out, const Color& color) { out.text += color.text(); }
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "utils/expected.h"
#include "utils/json/types.h"

namespace talvo_sdk::json {

std::optional<Error> read(std::string_view text, const Type& type, void* value);

template <typename T>
Expected<T, Error> read(std::string_view text) {
  Expected<T, Error> result;
  if (auto error = read(text, type_of<T>, &*result)) result = Unexpected<Error>(std::move(*error));
  return result;
}

// For values that always have a JSON form, and that is nearly all.
template <typename T>
std::string write(const T& value) {
  Writer out;
  write_json(out, value);
  return out.take();
}

// For records with a member that may have none, such as a path that isn't UTF-8.
template <typename T>
Expected<std::string, Error> try_write(const T& value) {
  Writer out;
  write_json(out, value);
  if (!out.error().empty()) return Unexpected<Error>(Error{out.error()});
  return out.take();
}

template <typename T>
std::string debug(const T& value) {
  DebugText out;
  write_debug(out, value);
  return std::move(out.text);
}

// Between records and free JSON.
template <typename T>
Expected<T, Error> from_any(const Any& value) {
  return read<T>(write(value));
}
Any parse_written(std::string_view text);
template <typename T>
Any to_any(const T& value) {
  return parse_written(write(value));
}

}  // namespace talvo_sdk::json
