// The phrases that the rules look for.
#include "telemetry/resiliency/retry_rules.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "utils/text/unicode.h"

namespace talvo_sdk::telemetry {
namespace {

// clang-format off
constexpr std::string_view kSignsOfPassingFailure[] = {
    "status 0",
    "http 401", "status 401", "unauthorized",  // the next try may have a new token
    "http 429", "status 429", "too many requests",
    "http 5", "status 5", "status 425",
    "connection", "timeout", "dns", "network", "refused", "connect error",
    "error sending request for url", "error following redirect for url", "mock http error",
};
// clang-format on

constexpr std::uint64_t kUsualRateLimitDelay = 60;

bool contains(std::string_view text, std::string_view phrase) {
  return text.find(phrase) != text.npos;
}

// The first word of the text, if that is a number.
std::optional<std::uint64_t> leading_number(std::string_view text) {
  const std::string words = text::trim(text);
  const char* const end = words.data() + words.size();
  std::uint64_t number = 0;
  const auto [rest, error] = std::from_chars(words.data() + (words.starts_with('+') ? 1 : 0), end, number);
  // The words have no white space at their end, so trimming changes the rest only when it begins with some.
  const std::string_view behind(rest, end);
  if (error != std::errc() || (!behind.empty() && text::trim(behind) == behind)) return std::nullopt;
  return number;
}

}  // namespace

bool should_retry_http_error(std::string_view error_text) {
  const std::string lower = text::to_lower(error_text);
  return std::ranges::any_of(kSignsOfPassingFailure,
                             [&](std::string_view phrase) { return contains(lower, phrase); });
}

std::optional<std::uint64_t> extract_rate_limit_delay(std::string_view error_text) {
  if (!contains(error_text, "HTTP 429") && !contains(error_text, "Too Many Requests")) return std::nullopt;
  for (const std::string_view marker : {"retry-after:", "Retry-After:"}) {
    if (const auto at = error_text.find(marker); at != error_text.npos) {
      return leading_number(error_text.substr(at + marker.size())).value_or(kUsualRateLimitDelay);
    }
  }
  return kUsualRateLimitDelay;
}

}  // namespace talvo_sdk::telemetry
