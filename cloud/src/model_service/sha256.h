// Compares a file with the digest that a service has named for it.
#pragma once

#include <filesystem>
#include <stop_token>
#include <string_view>

#include "types/user_error.h"
#include "utils/expected.h"

namespace talvo_sdk::model_service {

// Whether the text is a digest as the services write it: the base64 of 32 bytes.
bool is_sha256(std::string_view text);

// Reads the file block by block, and looks at the token in between.
Expected<void, user::UserError> validate_sha256(const std::filesystem::path& file, std::string_view expected,
                                                const std::stop_token& stop);

}  // namespace talvo_sdk::model_service
