// Opens, writes and prunes the files of the log. Troubles go to standard error: there is no log to tell them
// to.
#include "utils/log/log_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <tuple>
#include <vector>

#include "directory/directory.h"
#include "utils/text/times.h"

namespace talvo_sdk::logging {
namespace {

constexpr std::string_view kPrefix = "TalvoSdk";
constexpr std::string_view kSuffix = "log";
constexpr std::size_t kMostFiles = 15;

void report(std::string_view trouble, const std::filesystem::path& path, const std::string& cause) {
  fmt::print(stderr, "TalvoSdk: {} {}: {}\n", trouble, path.native(), cause);
}

// Where the file system doesn't keep the time of creation, that of the last change.
std::pair<std::int64_t, std::uint32_t> creation_time(const std::filesystem::path& path) {
  struct statx facts {};
  if (statx(AT_FDCWD, path.c_str(), 0, STATX_BTIME | STATX_MTIME, &facts) != 0) return {};
  const statx_timestamp& time = facts.stx_mask & STATX_BTIME ? facts.stx_btime : facts.stx_mtime;
  return {time.tv_sec, time.tv_nsec};
}

std::vector<std::filesystem::path> log_files(const std::filesystem::path& directory) {
  std::error_code error;
  std::vector<std::filesystem::path> files = talvo::platform::FilesIn(directory, error);
  if (error) report("Can't list", directory, error.message());
  std::erase_if(files, [](const std::filesystem::path& path) {
    const std::string name = path.filename();
    return !name.starts_with(kPrefix) || !name.ends_with(kSuffix);
  });
  return files;
}

// Leaves room for one more file.
void prune(const std::filesystem::path& directory) {
  std::vector<std::filesystem::path> files = log_files(directory);
  if (files.size() < kMostFiles) return;
  std::ranges::sort(files, {}, [](const auto& path) { return std::tuple(creation_time(path), path); });
  files.resize(files.size() - kMostFiles + 1);
  for (const std::filesystem::path& path : files) {
    std::error_code error;
    std::filesystem::remove(path, error);
    if (error) report("Can't delete", path, error.message());
  }
}

}  // namespace

LogFile::~LogFile() {
  if (file_ >= 0) close(file_);
}

Expected<void, std::string> LogFile::open() {
  const auto today = std::chrono::floor<std::chrono::days>(clock_.wall_now());
  next_day_ = today + std::chrono::days(1);
  prune(directory_);
  const std::string date = times::to_text(times::Instant::from(today)).substr(0, 10);
  const std::filesystem::path path = directory_ / fmt::format("{}.{}.{}", kPrefix, date, kSuffix);
  // If somebody has put a pipe there, this doesn't wait for its reader.
  const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK,
                          talvo::platform::kPrivateFileMode);
  if (file < 0) return Unexpected<std::string>(std::generic_category().message(errno));
  fcntl(file, F_SETFL, O_APPEND);  // writing may wait
  if (file_ >= 0) close(file_);
  file_ = file;
  return {};
}

void LogFile::write(std::string_view lines) {
  if (clock_.wall_now() >= next_day_) {
    if (const auto opened = open(); !opened) report("Can't open a new log in", directory_, opened.error());
  }
  if (torn_ && ::write(file_, "\n", 1) != 1) return;
  while (!lines.empty()) {
    const ssize_t written = ::write(file_, lines.data(), lines.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return;  // the disk is full, perhaps: these lines are lost
    torn_ = lines[static_cast<std::size_t>(written) - 1] != '\n';
    lines.remove_prefix(static_cast<std::size_t>(written));
  }
}

}  // namespace talvo_sdk::logging
