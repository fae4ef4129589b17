// A semantic version (semver.org, 2.0.0): major.minor.patch, then perhaps "-" and a pre-release, "+" and
// build metadata.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "utils/expected.h"

namespace talvo_sdk::text {

struct Version {
  std::uint64_t major = 0;
  std::uint64_t minor = 0;
  std::uint64_t patch = 0;
  std::string pre_release;  // without "-"; empty: none
  std::string build;        // without "+"; empty: none

  // Takes the whole text or fails: "1.2" and "v1.2.3" are no versions.
  static Expected<Version, std::string> parse(std::string_view text);
  std::string to_string() const;

  // The usual precedence, in which a pre-release comes before its release. The standard leaves versions that
  // differ only in build metadata unordered; here the metadata breaks the tie by the rules of a pre-release,
  // and none comes first. So only equal versions compare as equal.
  std::strong_ordering operator<=>(const Version& other) const;
  bool operator==(const Version& other) const = default;
};

// Makes versions members of JSON records, like instants (times.h).
template <typename Value>
void read_json(const Value& in, Version& version) {
  if (auto parsed = Version::parse(in.text())) {
    version = std::move(*parsed);
  } else {
    in.fail(parsed.error());
  }
}
template <typename Writer>
void write_json(Writer& out, const Version& version) {
  out.text(version.to_string());
}
template <typename DebugText>
void write_debug(DebugText& out, const Version& version) {
  out.text += version.to_string();
}

}  // namespace talvo_sdk::text
