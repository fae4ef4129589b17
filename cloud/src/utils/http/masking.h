// Keeps what a request held out of the log: a service that refuses a request often repeats it, tokens and all.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace talvo_sdk::http {

struct Message;

// In byte order.
using Words = std::vector<std::string>;

// Those of the query, the headers' values and the body, as they were sent and percent-decoded. The names of
// JSON members are none.
Words words_of(const Message& request);

// The text with a "*" for each of these words. A word inside a longer one stays. Only the first 1,000 bytes come back:
// an outage repeats its page with every request.
std::string without_request(std::string_view reply, const Words& request);

}  // namespace talvo_sdk::http
