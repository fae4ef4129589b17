// The HTTP client with which an account client reaches its services.
#pragma once

#include <string>
#include <vector>

#include "utils/http/http_client.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::user {

// It names the SDK and the operating system, and goes through the first proxy that leads to one of these.
http::HttpClient http_client_for(const std::vector<std::string>& addresses,
                                 const system_info::SystemInfo& system_info);

}  // namespace talvo_sdk::user
