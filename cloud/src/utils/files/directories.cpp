// std::filesystem::create_directories() won't do: it leaves the mode to the host's mask alone.
#include "utils/files/directories.h"

#include <sys/stat.h>

#include <cerrno>

namespace talvo_sdk::files {

std::error_code make_directories(const std::filesystem::path& path) {
  std::error_code ignored;
  if (path.empty() || std::filesystem::is_directory(path, ignored)) return {};
  if (const std::error_code error = make_directories(path.parent_path())) return error;
  if (mkdir(path.c_str(), 0755) == 0) return {};
  const std::error_code error(errno, std::generic_category());
  if (error != std::errc::file_exists) return error;
  const bool made_by_another = std::filesystem::is_directory(path, ignored);
  return made_by_another ? std::error_code() : std::make_error_code(std::errc::not_a_directory);
}

}  // namespace talvo_sdk::files
