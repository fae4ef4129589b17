// What the numbers of HTTP statuses mean, in the standard words.
#pragma once

#include <string_view>

namespace talvo_sdk::text {

// "Too Many Requests" for 429; empty for a number that has no words. Never taken from a reply, whose own
// words are free and absent from HTTP/2.
std::string_view reason_phrase(int status);

}  // namespace talvo_sdk::text
