// Thin layers over std::filesystem, which decides on every detail.
#include "common/files.h"

#include <algorithm>
#include <exception>
#include <system_error>

#include "common/base64.h"
#include "common/log.h"
#include "directory/directory.h"

namespace talvo::fs {
namespace {

// Turns texts into paths, hands them to the standard library and makes most failures a plain
// return value, either through an error_code or through a try block around the whole function.
// create_dir() is among those that let exceptions out. The check for allowed directories resolves
// both sides first and then has IsWithin() compare them, which looks at the spelling alone and so
// needs canonical paths. Nothing is remembered between calls.
bool IsWithin(const std::filesystem::path& path, const std::filesystem::path& directory) {
  // Compares whole path parts, not characters: "/a/models2/b" is not within "/a/models", because
  // "models2" differs from "models". The directory itself counts as within. The comparison stops
  // at the shorter path, so a path above the directory is refused.
  return std::ranges::mismatch(directory, path).in1 == directory.end();
}

}  // namespace

std::string join(const std::string& a, const std::string& b) {
  return path_to_string(to_path(a) / to_path(b));
}

std::string file_name(const std::string& path) {
  // Takes off just the last extension: "dir/voice.small.hdf5" gives "voice.small". A path that
  // ends in "/" gives an empty text.
  return path_to_string(to_path(path).stem());
}

void append_separator(std::string& path) {
  // The test for empty must come first, since back() on an empty string is undefined.
  if (!path.empty() && path.back() != '/') path += '/';
}

bool file_exists(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::exists(to_path(path), ignored);
}

bool is_directory(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::is_directory(to_path(path), ignored);
}

bool validate_path_within_dirs(const std::filesystem::path& path,
                               const std::vector<std::string>& directories) try {
  // canonical() throws for a missing path; asking first makes that case a warning and not an
  // error.
  if (!std::filesystem::exists(path)) {
    Log().warn("Path does not exist: {}", path.string());
    return false;
  }
  // From here on a link counts by its target, so one inside an allowed directory that points out
  // of it is refused.
  const std::filesystem::path resolved = std::filesystem::canonical(path);
  for (const std::string& directory : directories) {
    if (directory.empty()) {
      Log().debug("Skipping empty allowed directory");
      continue;
    }
    if (!std::filesystem::exists(to_path(directory))) {
      Log().debug("Allowed directory does not exist: '{}'", directory);
      continue;
    }
    // Resolved as well, or an allowed "models/../models" would never match a resolved path.
    const std::filesystem::path allowed = std::filesystem::canonical(to_path(directory));
    Log().debug("Checking against allowed dir: '{}' -> canonical: '{}'", directory, allowed.string());
    if (IsWithin(resolved, allowed)) {
      Log().debug("Path is within allowed directory: '{}'", allowed.string());
      return true;
    }
  }
  Log().warn("Path '{}' is not within any allowed directories", path.string());
  return false;
} catch (const std::filesystem::filesystem_error& error) {
  // This handler must stay ahead of the one for std::exception, a base class that would catch
  // these errors too.
  Log().error("Filesystem error while validating path '{}': {}", path.string(), error.what());
  return false;
} catch (const std::exception& error) {
  Log().error("Error while validating path '{}': {}", path.string(), error.what());
  return false;
}

bool create_dir(const std::string& path) {
  // False also means that the directory was there already; failures throw.
  return std::filesystem::create_directories(to_path(path));
}

bool safe_create_dir(const std::filesystem::path& path) try {
  if (!std::filesystem::exists(path)) {
    // Thrown to reach the handler below, which logs it with the path.
    if (const std::error_code error = platform::MakeDirectories(path)) throw std::system_error(error);
  }
  // Asks for the outcome, so a directory that somebody else made meanwhile is fine. A plain file
  // of that name skips the creation above and ends in the warning.
  if (std::filesystem::is_directory(path)) return true;
  Log().warn("Failed to create dir: {}", path.string());
  return false;
} catch (const std::exception& error) {
  Log().error("Exception while create dir {}: {}", path.string(), error.what());
  return false;
}

bool safe_rename_file(const std::string& from, const std::string& to) try {
  // A file that already has the new name is replaced.
  std::filesystem::rename(to_path(from), to_path(to));
  return true;
} catch (const std::exception& error) {
  Log().error("Exception {} while renaming {}->{}", error.what(), from, to);
  return false;
}

bool safe_remove_file(const std::string& path) try {
  // remove_all() counts what it removed and gives 0, without throwing, when nothing was there.
  if (std::filesystem::remove_all(to_path(path)) > 0) return true;
  Log().warn("Failed to remove file: {}", path);
  return false;
} catch (const std::exception& error) {
  Log().error("Exception while removing file {}: {}", path, error.what());
  return false;
}

bool safe_open_file(const std::string& path, std::ofstream& stream) {
  stream.open(to_path(path));
  return stream.is_open();
}

bool safe_open_file_read(const std::string& path, std::ifstream& stream) {
  // A successful open() clears old error flags, so a stream can be used again after a failed
  // attempt.
  stream.open(to_path(path));
  return stream.is_open();
}

std::string get_file_content_as_base64(const std::string& path) {
  std::error_code error;
  const bool regular = std::filesystem::is_regular_file(to_path(path), error);
  const std::uintmax_t size = regular ? std::filesystem::file_size(to_path(path), error) : 0;
  // After an error file_size() returns the largest number there is, which must not become the
  // length of a string.
  std::string content(error ? 0 : size, '\0');
  std::ifstream stream(to_path(path), std::ios::binary);
  // Reading fewer bytes than the measured size counts as failure, as when the file shrank
  // meanwhile. An empty file passes, since reading 0 bytes succeeds.
  if (!regular || error || !stream.read(content.data(), static_cast<std::streamsize>(content.size()))) {
    Log().warn("Can't read input file: '{}'", path);
    return {};
  }
  if (content.empty()) Log().warn("Got empty file: '{}'", path);
  return base64_encode(content);
}

}  // namespace talvo::fs
