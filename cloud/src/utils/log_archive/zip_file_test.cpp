// Archives of real files, read back with libzip.
#include "utils/log_archive/zip_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <zip.h>

#include <chrono>
#include <fstream>
#include <thread>

#include "support/another_user.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::log_archive {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Kind = ZipLogError::Kind;

// Runs ZipFile on real directories and checks which files it picks, in what order they are packed,
// and what error and leftovers a failure brings. write() creates files, with their directories,
// and sets their modification time back by the given age, because the order of packing depends on
// it. entries_of() reads an archive back as pairs of name and content in the order of the archive.
// Failures are provoked by missing files, equal names, a limit on file sizes and a stop from
// outside.
void write(const fs::path& path, const std::string& text,
           std::chrono::minutes age = std::chrono::minutes(0)) {
  fs::create_directories(path.parent_path());
  std::ofstream(path) << text;
  fs::last_write_time(path, fs::file_time_type::clock::now() - age);
}

std::vector<std::pair<std::string, std::string>> entries_of(const fs::path& path) {
  std::vector<std::pair<std::string, std::string>> entries;
  zip_t* archive = zip_open(path.c_str(), ZIP_RDONLY | ZIP_CHECKCONS, nullptr);
  // A pair that no test expects, so that an unreadable archive isn't taken for an empty one.
  if (!archive) return {{"no archive", ""}};
  for (zip_int64_t index = 0; index < zip_get_num_entries(archive, 0); ++index) {
    zip_stat_t facts;
    zip_stat_index(archive, index, 0, &facts);
    std::string text(facts.size, '\0');
    zip_file_t* file = zip_fopen_index(archive, index, 0);
    zip_fread(file, text.data(), text.size());
    zip_fclose(file);
    entries.emplace_back(facts.name, text);
  }
  zip_discard(archive);
  return entries;
}

TEST(ZipFile, PacksTheSystemInformationAndTheNewestLogs) {
  const support::TemporaryDirectory directory;
  const fs::path logs = directory.path() / "logs";
  const fs::path output = directory.path() / "feedback.zip";
  write(logs / "old.log", "old", std::chrono::minutes(3));
  write(logs / "new.log", std::string(100'000, 'n'), std::chrono::minutes(1));
  write(logs / "middle.log", "", std::chrono::minutes(2));
  write(logs / "CAPITALS.LOG", "no");
  write(logs / "inner/deep.log", "no");
  write(logs / "SystemSummary.json", "{}");
  write(directory.path() / "private", "no");
  fs::create_symlink("../private", logs / "link.log");

  // The missing directory and the path that is a file must cost no more than a warning. "old.log"
  // is still found once, through `logs`.
  ZipFile zip{.logs_directory = {directory.path() / "missing", logs / "old.log", logs},
              .system_info_file = logs / "SystemSummary.json"};
  ASSERT_TRUE(zip.initialize());
  // Three places go to the summary and to the logs that are one and two minutes old; "old.log"
  // drops out.
  ASSERT_TRUE(zip.create_zip_archive(output, 3));
  EXPECT_THAT(entries_of(output),
              ElementsAre(Pair("SystemSummary.json", "{}"), Pair("new.log", std::string(100'000, 'n')),
                          Pair("middle.log", "")));
  // The 100,000 equal letters fit only if they were compressed.
  EXPECT_LT(fs::file_size(output), 2'000);

  ASSERT_TRUE(zip.create_zip_archive(output, 25));
  // The summary and three logs. The link, the capital extension and the file in the inner
  // directory don't count.
  EXPECT_EQ(entries_of(output).size(), 4);
  ASSERT_TRUE(zip.create_zip_archive(output, 0));
  EXPECT_THAT(entries_of(output), IsEmpty());
}

TEST(ZipFile, LeavesOutTheLogsOfAnotherUser) {
  if (!support::AnotherUser::possible()) GTEST_SKIP();
  const support::TemporaryDirectory directory;
  // Lets the other user create files here, while the next permissions take "theirs.log" away from
  // everyone but its owner.
  fs::permissions(directory.path(), fs::perms::all);
  write(directory.path() / "theirs.log", "no");
  fs::permissions(directory.path() / "theirs.log", fs::perms::owner_all);

  // Declared after the directory and therefore destroyed before it.
  const support::AnotherUser other;
  write(directory.path() / "mine.log", "yes");
  ZipFile zip{.logs_directory = {directory.path()}};
  ASSERT_TRUE(zip.initialize());
  ASSERT_TRUE(zip.create_zip_archive(directory.path() / "feedback.zip", 25));
  EXPECT_THAT(entries_of(directory.path() / "feedback.zip"), ElementsAre(Pair("mine.log", "yes")));
}

TEST(ZipFile, SaysWhatIsInTheWayAndLeavesNoHalfArchive) {
  const support::TemporaryDirectory directory;
  const fs::path output = directory.path() / "feedback.zip";
  const auto error = [&](const ZipFile& zip) { return zip.create_zip_archive(output, 25).error(); };
  // The system information alone is not enough: without any log, initialize() fails.
  ZipFile zip{.logs_directory = {directory.path()}, .system_info_file = directory.path() / "gone.json"};
  EXPECT_EQ(zip.initialize().error().text(), "No log files found in provided directories");
  EXPECT_EQ(error(zip).text(), "No files provided for ZIP archive");

  write(directory.path() / "a.log", "1");
  // Succeeds although "gone.json" is missing; only packing opens it.
  ASSERT_TRUE(zip.initialize());
  EXPECT_EQ(
      error(zip).text(),
      "Failed to write ZIP file: 'Failed to open log file \"gone.json\", error: No such file or directory'");
  EXPECT_FALSE(fs::exists(output));

  write(directory.path() / "b/a.log", "2");
  // Both directories supply an "a.log", and entries carry no directory, so the second one is
  // refused.
  ZipFile twins{.logs_directory = {directory.path(), directory.path() / "b"}};
  ASSERT_TRUE(twins.initialize());
  EXPECT_EQ(error(twins).kind, Kind::ZipError);
  EXPECT_FALSE(fs::exists(output));

  // With one file the names can't clash, so the missing directory of the output is what fails.
  EXPECT_EQ(twins.create_zip_archive(directory.path() / "none/x.zip", 1).error().text(),
            "Failed to write ZIP file: 'Failed to create zip file: No such file or directory'");
}

TEST(ZipFile, TellsAFileThatCannotBeReadFromADiskThatIsFull) {
  const support::TemporaryDirectory directory, folder;
  const auto error = [&](const fs::path& file) {
    // Sets the list directly, which gets a directory past the checks of initialize(). It can be
    // opened for reading, but the read fails, so the error appears only in zip_close().
    return ZipFile{.sorted_log_files = {file}}.create_zip_archive(folder.path() / "x.zip", 1).error().text();
  };
  EXPECT_EQ(error(directory.path()),
            "Failed to write ZIP file: 'Failed to read file for \"x.zip\" error: Is a directory'");

  write(directory.path() / "a.log", "1");
  signal(SIGXFSZ, SIG_IGN);
  rlimit sizes;
  getrlimit(RLIMIT_FSIZE, &sizes);
  // Eight bytes are too few for any archive, yet the empty output can still be created. The limit
  // holds for the whole process and is lifted before the results are checked.
  const rlimit few{.rlim_cur = 8, .rlim_max = sizes.rlim_max};
  setrlimit(RLIMIT_FSIZE, &few);
  const std::string full = error(directory.path() / "a.log");
  setrlimit(RLIMIT_FSIZE, &sizes);
  EXPECT_EQ(full, "Failed to write ZIP file: 'Failed to write contents to zip: File too large'");
  EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(ZipFile, StopsInTheMiddleOfALargeFile) {
  const support::TemporaryDirectory directory;
  write(directory.path() / "a.log", "");
  // Extends the empty file to 64 GiB without writing its content, so that packing lasts long
  // enough to be stopped midway.
  fs::resize_file(directory.path() / "a.log", std::uintmax_t{1} << 36);
  ZipFile zip{.logs_directory = {directory.path()}};
  ASSERT_TRUE(zip.initialize());
  const support::TemporaryDirectory folder;
  const fs::path output = folder.path() / "feedback.zip";
  std::jthread packing([&](const std::stop_token& stop) {
    EXPECT_EQ(zip.create_zip_archive(output, 25, stop).error().text(), "Operation cancelled");
  });
  // Looks at all files of the folder, because libzip writes to a temporary file beside the output.
  // One with content shows that zip_close() is at work.
  const auto has_written = [&] {
    const fs::directory_iterator files(folder.path());
    return std::any_of(begin(files), end(files), [](const auto& file) { return file.file_size() > 0; });
  };
  while (!has_written()) std::this_thread::yield();
  // Assigning an empty jthread requests the stop and joins, so the folder is checked only after
  // packing has returned.
  packing = {};
  EXPECT_TRUE(fs::is_empty(folder.path()));
}

}  // namespace
}  // namespace talvo_sdk::log_archive
