// What the programs get that this process starts.
#pragma once

#include <fcntl.h>

#include <filesystem>
#include <stdexcept>
#include <string>

namespace support {

// Whether they get the file too, which is open here.
inline bool IsInherited(const std::filesystem::path& file) {
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code gone;
    if (std::filesystem::read_symlink(entry, gone) != file) continue;
    return (fcntl(std::stoi(entry.path().filename()), F_GETFD) & FD_CLOEXEC) == 0;
  }
  throw std::runtime_error(file.native() + " is not open");
}

}  // namespace support
