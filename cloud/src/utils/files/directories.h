// Makes the directories that the SDK keeps its files in.
//
// No other user can write there, even when the host has no file mode mask, which is common among services.
// Who could would put a link among our files, and have us write to its target or send that along with the
// logs.
#pragma once

#include <filesystem>
#include <system_error>

namespace talvo_sdk::files {

// Makes missing parents too. One that is there already stays as it is.
std::error_code make_directories(const std::filesystem::path& path);

}  // namespace talvo_sdk::files
