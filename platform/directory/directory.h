// Makes, lists and removes directories where std::filesystem won't do: its iterators and remove_all() end the
// process when memory runs out.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <system_error>
#include <vector>

namespace talvo::platform {

// The mode of the files in which the SDK keeps what is private: logs, database, recordings. The host's umask
// applies, so the administrator decides whether a group shares them. All others stay out.
constexpr mode_t kPrivateFileMode = 0660;

// Makes a directory that the SDK keeps its files in, and missing parents too, as far open as the host's umask
// allows. One that is there already stays as it is.
std::error_code MakeDirectories(const std::filesystem::path& path);

// The regular files in the directory, and links to such. After an error, those found until then.
std::vector<std::filesystem::path> FilesIn(const std::filesystem::path& directory, std::error_code& error);

// Takes the directory away with all that is in it.
std::error_code RemoveDirectory(const std::filesystem::path& directory) noexcept;

}  // namespace talvo::platform
