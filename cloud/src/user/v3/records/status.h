// Whether the account service counts something in.
#pragma once

#include <cstdint>
#include <span>

namespace talvo_sdk::json {
struct EnumName;
}

namespace talvo_sdk::user::v3 {

// Of groups and installations.
enum class Status : std::uint8_t { Active, Inactive };

// Of endpoints.
enum class ActivatedStatus : std::uint8_t { Activated, Deactivated };

std::span<const json::EnumName> json_names(Status);
std::span<const json::EnumName> json_names(ActivatedStatus);

}  // namespace talvo_sdk::user::v3
