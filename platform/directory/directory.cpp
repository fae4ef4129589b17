// See directory.h.
#include "directory/directory.h"

#include <dirent.h>
#include <ftw.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>

namespace talvo::platform {
namespace {

// Makes, lists and removes directories through POSIX calls and reports their errno as error codes.
// Listing still needs memory for its paths and may throw; removal is left to nftw(), which may
// keep this many directories open.
constexpr int kOpenDirectories = 8;  // at once, at most

std::error_code LastError() {
  return {errno, std::generic_category()};
}

}  // namespace

std::error_code MakeDirectories(const std::filesystem::path& path) {
  std::error_code ignored;
  if (path.empty() || std::filesystem::is_directory(path, ignored)) return {};
  // Goes up until a directory exists or the path is empty: for "a/b" it makes "a" first.
  if (const std::error_code error = MakeDirectories(path.parent_path())) return error;
  if (mkdir(path.c_str(), 0777) == 0) return {};
  const std::error_code error = LastError();
  if (error != std::errc::file_exists) return error;
  // Also reached for "a/b/", whose parent "a/b" has just been made.
  const bool made_by_another = std::filesystem::is_directory(path, ignored);
  return made_by_another ? std::error_code() : std::make_error_code(std::errc::not_a_directory);
}

std::vector<std::filesystem::path> FilesIn(const std::filesystem::path& directory, std::error_code& error) {
  std::vector<std::filesystem::path> files;
  // Each path is made from one text. When memory runs out while libstdc++ 12 joins a name to a path that ends with a
  // separator, it frees a wrong address.
  std::string start = directory;
  if (!start.ends_with('/')) start += '/';
  error.clear();
  const std::unique_ptr<DIR, int (*)(DIR*)> stream(opendir(directory.c_str()), closedir);
  while (stream) {
    // readdir() returns null both at the end and on failure; only errno tells them apart, and the
    // file check below may change it.
    errno = 0;
    const dirent* const entry = readdir(stream.get());
    if (!entry) break;
    std::filesystem::path path = start + entry->d_name;
    std::error_code ignored;
    if (std::filesystem::is_regular_file(path, ignored)) files.push_back(std::move(path));
  }
  // After a failed opendir() the loop is skipped and its errno is still there.
  if (errno != 0) error = LastError();
  return files;
}

std::error_code RemoveDirectory(const std::filesystem::path& directory) noexcept {
  const auto remove = [](const char* path, const struct stat*, int, FTW*) { return std::remove(path); };
  // FTW_DEPTH visits contents before their directory, which must be empty to go; FTW_PHYS removes
  // links, not their targets.
  if (nftw(directory.c_str(), remove, kOpenDirectories, FTW_DEPTH | FTW_PHYS) == 0) return {};
  return LastError();
}

}  // namespace talvo::platform
