// Tokens as the account and identity services hand them out. Nobody here checks their signature.
#pragma once

#include <chrono>
#include <string>

#include <nlohmann/json.hpp>

namespace loopback {

std::string token(const nlohmann::json& claims);

// Issued now to this subject, an endpoint id, and good for this long.
std::string token_for(const std::string& subject, std::chrono::seconds lifetime = std::chrono::hours(1));

}  // namespace loopback
