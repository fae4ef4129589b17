// What the text of a failed request says about the next try. The text is that of the HTTP client's error, with
// the body of the reply. The reply's headers play no part.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace talvo_sdk::telemetry {

// True when no reply came, or only a redirect elsewhere; for the statuses 401, 408, 425, 429 and all from 500; and for
// any reply that speaks of a time-out or the network.
bool should_retry_http_error(std::string_view error_text);

// For a 429: the seconds that stand behind "retry-after:" in its body, otherwise 60.
std::optional<std::uint64_t> extract_rate_limit_delay(std::string_view error_text);

}  // namespace talvo_sdk::telemetry
