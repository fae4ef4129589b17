// Packs the archive, and again with less in it until it is small enough.
#include "user/service/log_zipper.h"

#include <fmt/chrono.h>
#include <stdlib.h>

#include <algorithm>
#include <fstream>
#include <optional>
#include <utility>

#include "directory/directory.h"
#include "utils/json/json.h"
#include "utils/log/log.h"
#include "utils/log_archive/zip_file.h"

namespace talvo_sdk::user::log_zipper {
namespace {

namespace fs = std::filesystem;

const logging::Logger log("talvo_sdk::user", "LogZipper");

// The service accepts no larger archive.
constexpr std::uintmax_t kLargestArchive = 5'000'000;
// Of the first try, the description included. Each further try has half of it.
constexpr std::size_t kMostFiles = 25;
// A log's end may pack worse than the whole, so less is taken than would fit by the last try's size.
constexpr double kCaution = 0.95;

// None when it can't be written. The logs are worth sending without it.
std::optional<fs::path> write_system_summary(const system_info::SystemInfo& system_info,
                                             const fs::path& directory) {
  fs::path path = directory / "SystemSummary.json";
  std::ofstream file(path);
  file << json::indented(json::write(system_info));
  file.close();
  if (file) return path;
  log.error("Failed to write {}", path.native());
  return std::nullopt;
}

std::string archive_name(const std::string& user_name, tasks::Clock::WallTime now) {
  const auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(now).time_since_epoch();
  return fmt::format("feedback_{}_{:%Y%m%d}_{}.zip", user_name, fmt::gmtime(now), milliseconds.count());
}

// Gives the archive's size.
Expected<std::uintmax_t, UserError> pack(const log_archive::ZipFile& zip, const fs::path& archive,
                                         std::size_t files, const std::stop_token& stop) {
  const auto written = zip.create_zip_archive(archive, files, stop);
  if (!written) return fail({UserError::ZipUtilError, written.error().text()});
  std::error_code error;
  return fs::file_size(archive, error);
}

// As much of its end as fits.
Expected<fs::path, UserError> pack_newest_log(log_archive::ZipFile zip, const fs::path& archive,
                                              const std::stop_token& stop) {
  const std::size_t files = std::min<std::size_t>(zip.system_info_file ? 2 : 1, zip.sorted_log_files.size());
  std::error_code error;
  zip.longest_part = fs::file_size(zip.sorted_log_files[files - 1], error);
  while (zip.longest_part > 0) {
    const auto size = pack(zip, archive, files, stop);
    if (!size) return fail(size.error());
    if (*size <= kLargestArchive) return archive;
    const double share = kCaution * static_cast<double>(kLargestArchive) / static_cast<double>(*size);
    zip.longest_part = static_cast<std::uintmax_t>(static_cast<double>(zip.longest_part) * share);
  }
  return fail({UserError::ZipUtilError, "Failed to create zip within size constraints"});
}

}  // namespace

PrivateDirectory::PrivateDirectory() {
  std::error_code error;
  const fs::path parent = fs::temp_directory_path(error);
  std::string name = parent / "talvo-feedback-XXXXXX";
  if (!error && mkdtemp(name.data())) path_ = name;
}

PrivateDirectory::~PrivateDirectory() {
  if (!path_.empty()) talvo::platform::RemoveDirectory(path_);
}

Expected<fs::path, UserError> prepare_feedback_zip(const system_info::SystemInfo& system_info,
                                                   const fs::path& logs_dir, const fs::path& output_dir,
                                                   tasks::Clock::WallTime now, const std::stop_token& stop) {
  if (output_dir.empty()) return fail({UserError::Io, "No temporary directory"});
  const std::optional<fs::path> summary = write_system_summary(system_info, output_dir);
  log_archive::ZipFile zip{.logs_directory = {logs_dir}, .system_info_file = summary};
  if (const auto found = zip.initialize(); !found) {
    // What the user has to say is worth sending without logs.
    log.warn("No logs for the feedback: {}", found.error().text());
    if (summary) zip.sorted_log_files = {*summary};
  }

  const fs::path archive = output_dir / archive_name(system_info.user.user_name, now);
  for (std::size_t files = kMostFiles; files > 1; files /= 2) {
    const auto size = pack(zip, archive, files, stop);
    if (!size) return fail(size.error());
    if (*size <= kLargestArchive) return archive;
  }
  return pack_newest_log(std::move(zip), archive, stop);
}

}  // namespace talvo_sdk::user::log_zipper
