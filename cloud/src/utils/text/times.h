// Moments in time as the services write them: RFC 3339 texts with any offset, read into instants and written
// back in the forms that the services expect, also in the local time of a named zone.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "utils/expected.h"

namespace talvo_sdk::times {

// Seconds and nanoseconds apart, because 64 bits of nanoseconds end in the year 2262 and tokens may expire in
// 9999. Two instants are equal when they are the same moment, whatever offsets their texts had.
struct Instant {
  std::int64_t seconds = 0;      // since 1970-01-01T00:00:00Z; negative before
  std::int32_t nanoseconds = 0;  // 0 to 999,999,999, always counted forward

  static Instant from(std::chrono::system_clock::time_point time);
  auto operator<=>(const Instant&) const = default;
};

// Date, time and offset are required. Digits beyond nanoseconds are dropped; a leap second counts as the
// second after it. The error is a description without the text.
Expected<Instant, std::string> parse(std::string_view text);

enum class Fraction {
  Shortest,      // none, 3, 6 or 9 digits: the fewest that show the instant exactly
  Milliseconds,  // always 3 digits; the rest is cut, not rounded
  None,          // whole seconds; the rest is cut
};

// How an instant is written. By default as "2024-03-01T08:15:00Z".
struct Form {
  Fraction fraction = Fraction::Shortest;
  std::chrono::minutes offset{0};  // of local time, see utc_offset()
  bool numeric_zero = false;       // "+00:00" in place of "Z"
};

// Instants outside the years 0 to 9999, which have no text, are written as the nearest one inside.
std::string to_text(Instant instant, const Form& form = {});

// What the clocks in a zone such as "Europe/Berlin" are ahead of UTC at that instant. The name must be
// exactly one of the system's time zones. It comes from servers, so it is never used as a path.
Expected<std::chrono::minutes, std::string> utc_offset(std::string_view zone, Instant instant);

// Makes instants members of JSON records (utils/json/json.h). Templates, so that this folder needs no JSON.
template <typename Value>
void read_json(const Value& in, Instant& instant) {
  if (const auto parsed = parse(in.text())) {
    instant = *parsed;
  } else {
    in.fail(parsed.error());
  }
}
template <typename Writer>
void write_json(Writer& out, const Instant& instant) {
  out.text(to_text(instant));
}
template <typename DebugText>
void write_debug(DebugText& out, const Instant& instant) {
  out.text += to_text(instant);
}

}  // namespace talvo_sdk::times
