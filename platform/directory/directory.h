// Walks through directories in place of std::filesystem, whose iterators and remove_all() end the process
// when memory runs out.
#pragma once

#include <filesystem>
#include <system_error>
#include <vector>

namespace talvo::platform {

// The regular files in the directory, and links to such. After an error, those found until then.
std::vector<std::filesystem::path> FilesIn(const std::filesystem::path& directory, std::error_code& error);

// Takes the directory away with all that is in it.
std::error_code RemoveDirectory(const std::filesystem::path& directory) noexcept;

}  // namespace talvo::platform
