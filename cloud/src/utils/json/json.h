// Reads and writes JSON, strictly, and gives every record a text for the log.
//
// A record lists its fields once; reader, writer and debug text follow from the list:
//
//   struct DownloadLink {
//     std::string url;
//     LinkType type = LinkType::Windows;
//     std::int32_t size_in_mb = 0;
//     std::optional<std::string> sha256;
//     std::vector<Mirror> mirrors;  // records nest
//     std::string token;
//
//     void fields(json::Fields& f) {
//       f.required("url", url);
//       f.required("type", type);
//       f.defaulted("sizeInMb", size_in_mb);
//       f.optional("sha256", sha256);
//       f.defaulted("mirrors", mirrors);
//       f.required("token", token).secret();
//     }
//   };
//
//   enum class LinkType { Windows, Linux };
//   inline json::EnumNames json_names(LinkType) {
//     static constexpr json::EnumName names[] = {{LinkType::Windows, "Windows", "win"},
//                                                {LinkType::Linux, "Linux", "linux"}};
//     return names;
//   }
//
//   Expected<DownloadLink, json::Error> link =
//   json::read<DownloadLink>(R"({"url":"u","type":"win","token":"t"})"); json::write(*link);  //
//   {"url":"u","type":"win","sizeInMb":0,"sha256":null,"mirrors":[],"token":"t"} json::debug(*link);  //
//   DownloadLink { url: "u", type: Windows, size_in_mb: 0, sha256: None, mirrors: [],
//                        // token: "***REDACTED***" }
//
// What fields() may say is told in record.h. It may stand in a .cpp file, which compiles faster when many
// files include the record. The rules of reading:
//   - Keys are compared exactly; a key that no field has is skipped with its value. A key that stands twice
//     fails the read, and so does a required one that is missing.
//   - Types are exact: no number for a string, no fraction for an integer, null only where a field is
//   optional.
//   - A record may also be given as an array of all its values.
//   - One fault anywhere fails the whole read; there are no half-filled records.
//
// Members can be bool, integers, double, std::string, enumerations with json_names, records, json::Any,
// json::AnyText, and std::optional, std::vector, std::map<std::string, T> and json::Members<T> of these.
// std::variant can be written. Any other type brings three functions in its own namespace:
//
//   void read_json(const json::Value& in, Version& version) {
//     if (auto parsed = Version::parse(in.text())) version = *parsed;
//     else in.fail("not a version");  // never with the text itself: it may be a secret
//   }
//   void write_json(json::Writer& out, const Version& version) { out.text(version.text()); }
//   void write_debug(json::DebugText& out, const Version& version) { out.text += version.text(); }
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
