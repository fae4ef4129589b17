// The test of a proxy.
#pragma once

#include <string>

namespace talvo_sdk::proxy {

// Whether a request to the server gets an answer through the proxy, of whatever kind. Takes three seconds at
// most.
bool validate_proxy(const std::string& proxy, const std::string& server);

}  // namespace talvo_sdk::proxy
