// Packs log files into a ZIP archive for a feedback report, newest first:
//
//   ZipFile logs{.logs_directory = {directory}, .system_info_file = directory / "SystemSummary.json"};
//   if (const auto found = logs.initialize(); !found) return found.error().text();
//   logs.create_zip_archive(folder / "feedback.zip", 25);
//
// An archive that has become too large is made again with fewer files.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <limits>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "utils/expected.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::log_archive {

struct ZipLogError {
  enum class Kind : std::uint8_t {
    NoLogFilesFound,
    DirectoryReadError,
    ZipWriteError,
    NoFilesForArchive,  // initialize() has found none, or was not called
    ZipError,           // the archive refuses, because two files have the same name, say
  };

  Kind kind;
  std::string detail = {};

  std::string text() const;
};

struct ZipFile {
  // Finds the files "*.log" in the directories; links don't count. One that is missing costs only a warning.
  Expected<void, ZipLogError> initialize();

  // Packs the system information and the newest log files, `max_files` altogether. On failure no file is
  // left. It may take seconds; a stop makes it fail soon.
  Expected<void, ZipLogError> create_zip_archive(const std::filesystem::path& output, std::size_t max_files,
                                                 const std::stop_token& stop = {}) const;

  void fields(json::Fields& f);

  std::vector<std::filesystem::path> logs_directory;
  std::vector<std::filesystem::path> sorted_log_files = {};  // what is packed, in this order
  std::optional<std::filesystem::path> system_info_file = {};
  std::uintmax_t longest_part =
      std::numeric_limits<std::uintmax_t>::max();  // of a longer file its end is packed
};

}  // namespace talvo_sdk::log_archive
