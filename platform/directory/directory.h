// Makes, lists and removes directories where std::filesystem won't do: its iterators and remove_all() end the
// process when memory runs out, and what it makes may be open to everybody.
#pragma once

#include <filesystem>
#include <system_error>
#include <vector>

namespace talvo::platform {

// Makes a directory that the SDK keeps its files in, and missing parents too. One that is there already stays
// as it is.
//
// No other user can write there, even when the host has no file mode mask, which is common among services.
// Who could would put a link among our files, and have us write to its target or send that along with the
// logs, or would give us a model to load.
std::error_code MakeDirectories(const std::filesystem::path& path);

// The regular files in the directory, and links to such. After an error, those found until then.
std::vector<std::filesystem::path> FilesIn(const std::filesystem::path& directory, std::error_code& error);

// Takes the directory away with all that is in it.
std::error_code RemoveDirectory(const std::filesystem::path& directory) noexcept;

}  // namespace talvo::platform
