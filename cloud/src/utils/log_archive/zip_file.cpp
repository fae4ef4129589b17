// Collects the files and hands them to libzip.
#include "utils/log_archive/zip_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <memory>
#include <span>

#include "directory/directory.h"
#include "utils/json/json.h"
#include "utils/log/log.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::log_archive {
namespace {

namespace fs = std::filesystem;
using Error = Unexpected<ZipLogError>;
using Kind = ZipLogError::Kind;

// Builds a ZIP archive of logs in two phases. ZipFile::initialize() gathers the readable "*.log"
// files of the directories, orders them by age and stores the list, with the system information in
// front. create_zip_archive() hands the first entries of that list to libzip. Adding an entry only
// opens its file and fixes which bytes will be packed; reading, compressing and writing happen in
// zip_close(). Failures come back as ZipLogError, and a failed packing removes the output.
const logging::Logger log("talvo_sdk::log_archive", "ZipUtils");

constexpr zip_uint32_t kCompressionLevel = 6;
constexpr zip_uint32_t kPermissions = S_IFREG | 0755;

// Reads errno, so it has to run before any call that may change it; callers that log first keep
// the text in a variable.
std::string system_message() {
  return std::generic_category().message(errno);
}

// Appends to `files`, so that one list grows over several directories. An error of the listing is
// looked at after the loop, when some files may already have been added; initialize() then returns
// without using them.
Expected<void, ZipLogError> collect(const fs::path& directory, std::vector<fs::path>& files) {
  std::error_code error;
  for (fs::path& file : talvo::platform::FilesIn(directory, error)) {
    // A link may be somebody else's and lead to any file of this user's.
    std::error_code ignored;
    // The comparison is exact: "a.LOG" is left out, and so is a file named just ".log", which has
    // no extension for std::filesystem.
    if (file.extension() != ".log" || fs::is_symlink(file, ignored)) continue;
    // AT_EACCESS asks for the effective user, whose rights also decide when the file is opened
    // later.
    if (faccessat(AT_FDCWD, file.c_str(), R_OK, AT_EACCESS) == 0) {
      files.push_back(std::move(file));
    } else {  // it is another user's of this directory
      log.warn("Skipping log file {}: {}", file.native(), system_message());
    }
  }
  if (error) return Error({Kind::DirectoryReadError, directory.string() + ": " + error.message()});
  return {};
}

// Newest first; files whose time can't be read come last.
void sort_by_age(std::vector<fs::path>& files) {
  // Each time is read once, before sorting. Logs may be written meanwhile, and a comparison that
  // read the times anew could contradict itself.
  std::vector<std::pair<fs::file_time_type, fs::path>> dated;
  for (fs::path& path : files) {
    std::error_code error;
    const fs::file_time_type time = fs::last_write_time(path, error);  // the lowest value on failure
    dated.emplace_back(time, std::move(path));
  }
  // Files of equal age keep the order in which they were found.
  std::ranges::stable_sort(dated, std::greater(), [](const auto& each) { return each.first; });
  std::ranges::transform(dated, files.begin(), [](auto& each) { return std::move(each.second); });
}

// DOS keeps a time in two numbers, in steps of two seconds.
void set_time(zip_t* archive, zip_uint64_t index, std::chrono::system_clock::time_point now) {
  // Works in UTC. 2025-06-15 gives 45 << 9 | 6 << 5 | 15 = 23247, and 13:45:31 gives 13 << 11 | 45
  // << 5 | 15 = 28079, the odd second being lost. The seven bits of the year reach from 1980 to
  // 2107.
  const auto today = std::chrono::floor<std::chrono::days>(now);
  const std::chrono::year_month_day date(today);
  const std::chrono::hh_mm_ss time(std::chrono::floor<std::chrono::seconds>(now - today));
  const auto dos_time = time.hours().count() << 11 | time.minutes().count() << 5 | time.seconds().count() / 2;
  const auto dos_date = (int(date.year()) - 1980) << 9 | unsigned(date.month()) << 5 | unsigned(date.day());
  zip_file_set_dostime(archive, index, static_cast<zip_uint16_t>(dos_time),
                       static_cast<zip_uint16_t>(dos_date), 0);
}

// A link may have taken the place of the file that was found.
FILE* open_unless_link(const fs::path& path) {
  // O_NOFOLLOW refuses a link only as the last part of the path; links among its directories are
  // still followed.
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW);
  FILE* const file = descriptor < 0 ? nullptr : fdopen(descriptor, "rb");
  // fdopen() takes over the descriptor only when it succeeds.
  if (!file && descriptor >= 0) close(descriptor);
  return file;
}

// The file is read when the archive is written. As it is open from now on and its length is known, lines that
// are still added to a log do no harm, nor does its deletion.
Expected<void, ZipLogError> add(zip_t* archive, const fs::path& path, std::uintmax_t longest_part) {
  const std::string name = path.filename();
  // The conversion alters a name that isn't valid UTF-8, so a difference reveals one. The entry is
  // declared as UTF-8 below.
  if (name.empty() || text::to_valid_utf8(name) != name) {
    log.error("Invalid filename: {}", path.native());
    return Error({Kind::ZipWriteError, "Invalid filename " + path.native()});
  }
  struct stat facts {};
  FILE* file = open_unless_link(path);
  if (!file || fstat(fileno(file), &facts) != 0) {
    const std::string cause = system_message();
    log.error("Failed to open source file");
    return Error({Kind::ZipWriteError,
                  fmt::format("Failed to open log file {}, error: {}", json::debug(name), cause)});
  }
  // Picks the end of the file: with a length of 1000 and a longest_part of 300, packing starts at
  // 700. The default limit leaves the start at 0.
  const std::uintmax_t size = std::min<std::uintmax_t>(facts.st_size, longest_part);
  zip_source_t* source =
      zip_source_filep(archive, file, facts.st_size - size, static_cast<zip_int64_t>(size));
  // The entry is named without its directory, and libzip refuses a name it already has unless told
  // to overwrite. Two directories that both hold "a.log" therefore make the archive fail.
  const zip_int64_t index = source ? zip_file_add(archive, name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
  if (index < 0) {
    // Once made, the source owns the file, and once added, the archive owns the source. So a
    // failure here frees the source, which closes the file too, or closes the file if there is no
    // source yet.
    source ? zip_source_free(source) : void(std::fclose(file));
    return Error({Kind::ZipError, zip_strerror(archive)});
  }
  const auto entry = static_cast<zip_uint64_t>(index);
  zip_set_file_compression(archive, entry, ZIP_CM_DEFLATE, kCompressionLevel);
  // The Unix mode belongs in the upper 16 bits of the attributes.
  zip_file_set_external_attributes(archive, entry, 0, ZIP_OPSYS_UNIX, kPermissions << 16);
  set_time(archive, entry, std::chrono::system_clock::now());
  return {};
}

// libzip doesn't tell which of the files it could not read.
ZipLogError packing_failure(zip_t* archive, const fs::path& output) {
  const zip_error_t* const error = zip_get_error(archive);
  const std::string cause = std::generic_category().message(zip_error_code_system(error));
  const int code = zip_error_code_zip(error);
  if (code == ZIP_ER_READ) {
    log.error("Failed to read source file");
    return {Kind::ZipWriteError, fmt::format("Failed to read file for {} error: {}",
                                             json::debug(output.filename().string()), cause)};
  }
  if (code == ZIP_ER_WRITE || code == ZIP_ER_SEEK) {  // a seek writes what was buffered
    log.error("Failed to write file contents to archive");
    return {Kind::ZipWriteError, "Failed to write contents to zip: " + cause};
  }
  return {Kind::ZipError, zip_strerror(archive)};
}

// Most of the work is done in zip_close(), which asks for the token again and again.
Expected<void, ZipLogError> write_archive(const fs::path& output, std::span<const fs::path> files,
                                          std::uintmax_t longest_part, std::stop_token stop) {
  int code = 0;
  // Each early return discards the archive unwritten. Only a successful zip_close() frees it,
  // hence the release() afterwards; after a failed one it still has to be discarded.
  std::unique_ptr<zip_t, decltype(&zip_discard)> archive(
      zip_open(output.c_str(), ZIP_CREATE | ZIP_TRUNCATE, &code), zip_discard);
  if (!archive) return Error({Kind::ZipError, fmt::format("libzip error {}", code)});
  for (const fs::path& path : files) {
    if (auto added = add(archive.get(), path, longest_part); !added) return added;
  }
  const auto is_stopped =
      +[](zip_t*, void* stop) -> int { return static_cast<std::stop_token*>(stop)->stop_requested(); };
  // libzip keeps a bare pointer to `stop`, which is valid because the parameter outlives the
  // archive. A result other than 0 cancels zip_close(), and this surfaces as a ZipError.
  zip_register_cancel_callback_with_state(archive.get(), is_stopped, nullptr, &stop);
  if (zip_close(archive.get()) != 0) return Error(packing_failure(archive.get(), output));
  (void)archive.release();
  return {};
}

}  // namespace

std::string ZipLogError::text() const {
  switch (kind) {
    case Kind::NoLogFilesFound:
      return "No log files found in provided directories";
    case Kind::DirectoryReadError:
      return fmt::format("Failed to read directory: '{}'", detail);
    case Kind::ZipWriteError:
      return fmt::format("Failed to write ZIP file: '{}'", detail);
    case Kind::NoFilesForArchive:
      return "No files provided for ZIP archive";
    case Kind::ZipError:
      return detail;
  }
  // Reached only by a value outside the enumeration.
  return detail;
}

// A path that is missing or no directory is skipped, but a directory that can't be listed ends the
// search. sorted_log_files is assigned last, so a failure leaves the earlier list in place.
Expected<void, ZipLogError> ZipFile::initialize() {
  std::vector<fs::path> files;
  for (const fs::path& directory : logs_directory) {
    std::error_code error;
    const fs::file_status status = fs::status(directory, error);
    if (!fs::exists(status)) {
      log.warn("Directory does not exist: {}", directory.native());
    } else if (!fs::is_directory(status)) {
      log.warn("Path is not a directory: {}", directory.native());
    } else if (auto collected = collect(directory, files); !collected) {
      return collected;
    }
  }
  if (files.empty()) {
    log.warn("No log files found in provided directories");
    return Error({Kind::NoLogFilesFound});
  }
  sort_by_age(files);
  // Inserted after sorting, so it comes first whatever its age and survives a small max_files.
  // Whether it exists shows only when it is packed.
  if (system_info_file) files.insert(files.begin(), *system_info_file);
  sorted_log_files = std::move(files);
  return {};
}

Expected<void, ZipLogError> ZipFile::create_zip_archive(const fs::path& output, std::size_t max_files,
                                                        const std::stop_token& stop) const {
  if (sorted_log_files.empty()) return Error({Kind::NoFilesForArchive});
  // Creates or empties the output first, so that a bad path is reported with the system's reason.
  // The stream is closed at the end of this if statement, before libzip writes to the same path.
  if (std::ofstream file(output, std::ios::binary); !file) {
    const std::string cause = system_message();
    log.error("Failed to create archive file");
    return Error({Kind::ZipWriteError, "Failed to create zip file: " + cause});
  } else if (max_files == 0) {
    // The length is explicit because the text contains zero bytes; without it only the first four
    // characters would be written.
    file << std::string_view("PK\5\6\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0",
                             22);  // libzip writes no empty archives
    return {};
  }
  // The system information counts as well: a max_files of 3 packs it and the two newest logs. The
  // minimum keeps first() within the list.
  const std::size_t count = std::min(max_files, sorted_log_files.size());
  auto written = write_archive(output, std::span(sorted_log_files).first(count), longest_part, stop);
  if (!written) {
    std::error_code ignored;
    fs::remove(output, ignored);
  }
  return written;
}

void ZipFile::fields(json::Fields& f) {
  f.required("logs_directory", logs_directory);
  f.required("sorted_log_files", sorted_log_files);
  f.optional("system_info_file", system_info_file);
}

}  // namespace talvo_sdk::log_archive
