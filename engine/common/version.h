// The version of a model file: up to four numbers with dots between them, compared number by number.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <tuple>

namespace talvo {

struct Version {
  // Never throws for a text that isn't a version: reading stops at the first piece without a number, and what
  // wasn't read is 0.
  explicit Version(const std::string& text);

  std::string text;  // as it was given; "1.2" equals "1.2.0"
  std::int32_t major = 0;
  std::int32_t minor = 0;
  std::int32_t patch = 0;
  std::int32_t build = 0;

  friend bool operator==(const Version& a, const Version& b) { return a.Numbers() == b.Numbers(); }
  friend std::strong_ordering operator<=>(const Version& a, const Version& b) {
    return a.Numbers() <=> b.Numbers();
  }

 private:
  std::tuple<std::int32_t, std::int32_t, std::int32_t, std::int32_t> Numbers() const {
    return {major, minor, patch, build};
  }
};

}  // namespace talvo
