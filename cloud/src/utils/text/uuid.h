// Names that nobody else will ever choose: random UUIDs (RFC 4122, version 4).
#pragma once

#include <string>

namespace talvo_sdk::text {

std::string new_uuid_bytes();  // 16 bytes
std::string new_uuid();        // "0b6f8d3e-52c1-4a7e-9f30-6d1c2b3a4e5f"

}  // namespace talvo_sdk::text
