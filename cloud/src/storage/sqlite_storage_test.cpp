// The database on real files, also on files that are broken, locked or gone.
#include "storage/sqlite_storage.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <future>
#include <semaphore>
#include <thread>

#include <fmt/format.h>

#include "support/another_user.h"
#include "support/log_of.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::storage {
namespace {

namespace fs = std::filesystem;
using Kind = StorageError::Kind;
using testing::ElementsAre;
using testing::HasSubstr;

std::counting_semaphore closings(0);

int close_slowly(int file) {
  closings.release();
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  return close(file);
}

std::counting_semaphore writings(0), may_write(0);

int open_when_allowed(const char* file, int flags, int mode) {
  if (std::string_view(file).ends_with("-journal")) {
    writings.release();
    may_write.acquire();
  }
  return open(file, flags, mode);
}

// The journal goes at the end of a commit.
int unlink_when_allowed(const char* file) {
  writings.release();
  may_write.acquire();
  return unlink(file);
}

// As another process finds it.
bool is_locked(const fs::path& file) {
  const pid_t child = fork();
  if (child == 0) {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    const bool is_free = fcntl(open(file.c_str(), O_RDWR), F_GETLK, &lock) == 0 && lock.l_type == F_UNLCK;
    _exit(is_free ? 1 : 0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  return status == 0;
}

class Storage : public testing::Test {
 protected:
  std::unique_ptr<SqliteStorage> open() {
    auto storage = SqliteStorage::open(directory_.path());
    if (!storage) throw std::runtime_error(storage.error().text());
    return std::move(*storage);
  }

  const support::TemporaryDirectory directory_;
  const fs::path file_ = directory_.path() / "talvo.db";
};

TEST_F(Storage, KeepsTextsUnderKeys) {
  const auto storage = open();
  EXPECT_EQ(storage->read("k").value(), std::nullopt);
  EXPECT_EQ(storage->clear("k").error().text(), "Database error: no such table: talvo_config");

  for (const std::string value : {"first", "second", "", "ü'\"; --"}) {
    ASSERT_TRUE(storage->write("k", value));
    EXPECT_EQ(open()->read("k").value(), value);
  }
  ASSERT_TRUE(storage->clear("k"));
  EXPECT_EQ(storage->read("k").value(), std::nullopt);
}

TEST_F(Storage, ReplacesOnlyTheValueThatTheWriterHasSeen) {
  const auto storage = open();
  EXPECT_EQ(storage->put_if("k", "", "a").value(), "a") << "nothing was there";
  EXPECT_EQ(storage->put_if("k", "x", "b").value(), "a");
  EXPECT_EQ(storage->put_if("k", "a", "c").value(), "c");
  EXPECT_EQ(storage->read("k").value(), "c");
}

TEST_F(Storage, KeepsTables) {
  const auto storage = open();
  ASSERT_TRUE(storage->create_table(
      "t", {{"id", "INTEGER PRIMARY KEY"}, {"name", "TEXT"}, {"count", "INTEGER"}, {"gone", "TEXT"}}));
  EXPECT_TRUE(storage->table_exists("t").value());
  EXPECT_FALSE(storage->table_exists("T' OR 1=1").value());

  EXPECT_EQ(storage->insert("t", {{"name", "a"}, {"count", "3"}}).value(), 1);
  EXPECT_EQ(storage->insert("t", {{"name", "b"}, {"count", "4"}}).value(), 2);
  EXPECT_EQ(storage->update("t", {{"name", "c"}, {"count", "5"}}, "name = ?", {"b"}).value(), 1);
  EXPECT_THAT(storage->select("t").value(),
              ElementsAre(Row{{"id", ""}, {"name", "a"}, {"count", ""}, {"gone", ""}},
                          Row{{"id", ""}, {"name", "c"}, {"count", ""}, {"gone", ""}}));
  EXPECT_THAT(
      storage->select("t", {"CAST(count AS TEXT) AS count", "CAST(x'ff' AS TEXT) AS bytes"}, "id > ?", {"1"})
          .value(),
      ElementsAre(Row{{"count", "5"}, {"bytes", ""}}));
  EXPECT_EQ(storage->try_remove("t", "count < ?", {"9"}).value(), 2);
  EXPECT_EQ(storage->remove("t", "count < ?", {"9"}).value(), 2);

  ASSERT_TRUE(storage->begin_transaction());
  ASSERT_TRUE(storage->insert("t", {{"name", "d"}}));
  ASSERT_TRUE(storage->rollback_transaction());
  EXPECT_TRUE(storage->select("t").value().empty());

  ASSERT_TRUE(storage->drop_table("t"));
  EXPECT_EQ(storage->select("t").error().text(), "Database error: no such table: t");
}

TEST_F(Storage, RefusesWhatIsNotOneWholeStatement) {
  const auto storage = open();
  ASSERT_TRUE(storage->create_table("t", {{"a", "TEXT"}}));
  const std::pair<const char*, Parameters> cases[] = {
      {"INSERT INTO t VALUES ('x'); DROP TABLE t", {}},
      {"INSERT INTO t VALUES ('x') RETURNING a", {}},
      {"INSERT INTO t VALUES (?)", {}},
      {"INSERT INTO t VALUES (?)", {"x", "y"}},
      {"", {}},
  };
  for (const auto& [sql, parameters] : cases) {
    const auto result = storage->execute_raw(sql, parameters);
    ASSERT_FALSE(result) << sql;
    EXPECT_EQ(result.error().kind, Kind::DatabaseError);
  }
  EXPECT_TRUE(storage->select("t").value().empty());
  EXPECT_EQ(storage->insert("t", {}).error().text(), "Invalid SQL query: No data provided for insert");
  EXPECT_EQ(storage->update("t", {}, "1").error().text(), "Invalid SQL query: No data provided for update");
}

TEST_F(Storage, TellsTheLogThatItReplacesAFile) {
  std::ofstream(file_) << "garbage";
  const std::string log = support::log_of([this] { open(); });
  EXPECT_THAT(log, HasSubstr("[WARN ] SqliteStorage: Connection test failed. Assuming database is corrupted, "
                             "will delete and recreate"));
  EXPECT_THAT(log, HasSubstr("[INFO ] SqliteStorage: Creating new database at: " + file_.native()));
}

// All at once, in threads of two processes: whoever finds the file broken must not delete what another has
// written into its successor.
TEST_F(Storage, ReplacesAFileThatIsNoDatabase) {
  std::ofstream(file_) << "garbage";
  const pid_t child = fork();
  const std::string process = child == 0 ? "child" : "parent";
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&, key = process + std::to_string(i)] {
        const auto written = open()->write(key, "v");
        EXPECT_TRUE(written) << written.error().text();
      });
    }
  }
  if (child == 0) _exit(HasFailure());
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(open()->select("talvo_config").value().size(), 16);
}

TEST_F(Storage, LeavesASoundDatabaseAlone) {
  const auto first = open();
  ASSERT_TRUE(first->write("k", "v"));

  // Locked for longer than anyone waits, and the folder too. Only the first who meets a lock waits for it, and by the
  // clock, though each of its sleeps lasts five times as long as usual.
  prctl(PR_SET_TIMERSLACK, 20'000'000);
  const int folder = ::open(directory_.path().c_str(), O_RDONLY | O_DIRECTORY);
  ASSERT_EQ(flock(folder, LOCK_EX), 0);
  ASSERT_TRUE(first->execute_raw("BEGIN EXCLUSIVE"));
  const auto start = std::chrono::steady_clock::now();
  const auto second = open();
  EXPECT_THAT(second->write("k", "lost").error().text(), HasSubstr("locked"));
  EXPECT_THAT(open()->read("k").error().text(), HasSubstr("locked"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
  prctl(PR_SET_TIMERSLACK, 0);  // the default
  ASSERT_TRUE(first->rollback_transaction());
  close(folder);
  EXPECT_EQ(second->read("k").value(), "v");

  // No file descriptor is free.
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit none{.rlim_cur = 0, .rlim_max = files.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const auto third = SqliteStorage::open(directory_.path());
  setrlimit(RLIMIT_NOFILE, &files);
  ASSERT_FALSE(third);
  EXPECT_THAT(third.error().text(),
              HasSubstr("Database initialization failed: Failed to create database at " + file_.native()));
  EXPECT_EQ(open()->read("k").value(), "v");
}

TEST_F(Storage, WaitsForNoLockAfterItsStop) {
  std::stop_source stop;
  const auto stopped = SqliteStorage::open(directory_.path(), stop.get_token()).value();
  const auto other = open();
  ASSERT_TRUE(other->execute_raw("BEGIN EXCLUSIVE"));
  stop.request_stop();
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THAT(stopped->write("k", "v").error().text(), HasSubstr("locked"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));

  ASSERT_TRUE(other->rollback_transaction());
  EXPECT_TRUE(stopped->write("k", "v"));
}

TEST_F(Storage, CreatesAnewWhatWasDeletedUnderIt) {
  const auto storage = open();
  ASSERT_TRUE(storage->create_table("x", {{"a", "TEXT"}}));
  ASSERT_TRUE(storage->create_table("y", {{"a", "TEXT"}}));
  fs::remove(file_);
  ASSERT_TRUE(open()->create_table("x", {{"a", "TEXT"}}));
  EXPECT_EQ(storage->insert("y", {{"a", "v"}}).value(), 1);
  EXPECT_THAT(open()->select("y").value(), ElementsAre(Row{{"a", "v"}}));
}

TEST_F(Storage, TellsWhyARecoveryHasFailed) {
  const std::string log = support::log_of([this] {
    const auto storage = open();
    fs::remove(file_);
    EXPECT_EQ(storage->select("t").error().text(), "Database error: no such table: t");
    fs::remove(file_);
    fs::create_directory(file_);
    EXPECT_FALSE(storage->health_check());
    fs::remove(file_);
    EXPECT_TRUE(storage->health_check());
  });
  EXPECT_THAT(log,
              HasSubstr("[ERROR] SqliteStorage: Operation failed even after connection recovery: no such "
                        "table: t"));
  EXPECT_THAT(log, HasSubstr("[ERROR] SqliteStorage: Failed to recreate connection during recovery: "
                             "InitializationError(\"Failed to create database at "));
}

TEST_F(Storage, GoesOnWhenTheFileIsOverwritten) {
  const auto storage = open();
  ASSERT_TRUE(storage->create_table("t", {{"a", "TEXT"}}));
  std::ofstream(file_) << "garbage";
  EXPECT_EQ(storage->insert("t", {{"a", "v"}}).value(), 1);
  EXPECT_TRUE(storage->health_check());
}

TEST_F(Storage, ReplacesAFileThatIsDamagedInside) {
  ASSERT_TRUE(open()->write("k", std::string(100'000, 'v')));
  {
    std::fstream file(file_, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(4096);  // the first page lists the tables and stays sound
    file << std::string(8192, 'x');
  }
  const auto storage = open();
  const auto written = storage->write("k", "new");
  ASSERT_TRUE(written) << written.error().text();
  EXPECT_EQ(open()->read("k").value(), "new");
}

// All at once, in threads of two processes: whoever finds the column missing must not drop what another has written.
TEST_F(Storage, AddsAColumnToATableOfAnEarlierVersion) {
  const struct {
    std::string definition;
    std::size_t kept;  // of the one row that is there
  } cases[] = {{"TEXT", 1}, {"INTEGER NOT NULL DEFAULT 7", 1}, {"TEXT NOT NULL", 0}, {"TEXT UNIQUE", 0}};
  for (const auto& [definition, kept] : cases) {
    ASSERT_TRUE(open()->drop_table("t"));
    ASSERT_TRUE(open()->create_table("t", {{"a", "TEXT"}}));
    ASSERT_TRUE(open()->insert("t", {{"a", "old"}}));
    const pid_t child = fork();
    const std::string process = child == 0 ? "child" : "parent";
    {
      std::vector<std::jthread> threads;
      for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&, value = process + std::to_string(i)] {
          const auto storage = open();
          const auto created = storage->create_table("t", {{"a", "TEXT"}, {"b", definition}});
          EXPECT_TRUE(created) << created.error().text();
          const auto inserted = storage->insert("t", {{"b", value}});
          EXPECT_TRUE(inserted) << inserted.error().text();
        });
      }
    }
    if (child == 0) _exit(HasFailure());
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(open()->select("t").value().size(), 8 + kept) << definition;
  }
}

// The system drops all locks of a process on a file when it closes the file, by whichever name that was opened.
TEST_F(Storage, KeepsItsLockWhileAnotherThreadClosesTheFile) {
  const fs::path folder = directory_.path() / "folder", other_folder = directory_.path() / "other";
  const fs::path file = folder / "talvo.db", other_file = other_folder / "talvo.db";
  std::unique_ptr<SqliteStorage> other;
  const std::pair<std::string, std::function<void()>> ways[] = {
      {"link to the folder",
       [&] {
         fs::create_directory(folder);
         fs::create_directory_symlink(folder, other_folder);
         other = SqliteStorage::open(other_folder).value();
       }},
      {"link to a new file",
       [&] {
         for (const fs::path& path : {folder, other_folder}) fs::create_directory(path);
         fs::create_symlink(file, other_file);
         other = SqliteStorage::open(other_folder).value();
       }},
      {"hard link",
       [&] {
         other = SqliteStorage::open(other_folder).value();
         fs::create_directory(folder);
         fs::create_hard_link(other_file, file);
       }},
      {"move of the folder",
       [&] {
         other = SqliteStorage::open(other_folder).value();
         fs::rename(other_folder, folder);
       }},
  };
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  for (const auto& [way, open_other] : ways) {
    SCOPED_TRACE(way);
    open_other();
    const auto storage = SqliteStorage::open(folder).value();
    ASSERT_TRUE(storage->write("k", "v"));  // the first time SQLite also opens and closes another file
    system->xSetSystemCall(system, "close", reinterpret_cast<sqlite3_syscall_ptr>(close_slowly));
    std::jthread closer([&] { other.reset(); });
    closings.acquire();
    EXPECT_TRUE(storage->execute_raw("BEGIN IMMEDIATE"));
    closer.join();
    system->xSetSystemCall(system, "close", nullptr);
    EXPECT_TRUE(is_locked(file));
    EXPECT_TRUE(storage->commit_transaction());
    EXPECT_FALSE(is_locked(file));
    for (const fs::path& path : {folder, other_folder}) fs::remove_all(path);
  }
}

TEST_F(Storage, ClosesWhileAnotherThreadWaitsForTheDisk) {
  const auto storage = open();
  ASSERT_TRUE(storage->write("k", "v"));
  auto other = open();
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  system->xSetSystemCall(system, "unlink", reinterpret_cast<sqlite3_syscall_ptr>(unlink_when_allowed));
  std::jthread writer([&] { EXPECT_TRUE(storage->write("k", "new")); });
  writings.acquire();
  const auto closed = std::async(std::launch::async, [&] { other.reset(); });
  EXPECT_EQ(closed.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  EXPECT_TRUE(is_locked(file_));
  may_write.release();
  writer.join();
  system->xSetSystemCall(system, "unlink", nullptr);
}

TEST_F(Storage, ClosesWhileAnotherDatabaseIsSlow) {
  const auto slow = open();
  ASSERT_TRUE(slow->write("k", "v"));
  auto other = SqliteStorage::open(directory_.path() / "other").value();
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  system->xSetSystemCall(system, "open", reinterpret_cast<sqlite3_syscall_ptr>(open_when_allowed));
  std::jthread writer([&] { EXPECT_TRUE(slow->write("k", "new")); });
  writings.acquire();
  const auto closed = std::async(std::launch::async, [&] { other.reset(); });
  EXPECT_EQ(closed.wait_for(std::chrono::seconds(10)), std::future_status::ready);

  // A forked child has no writer, so there it is the same for the slow one.
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    open().reset();
    _exit(0);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  may_write.release();
  writer.join();
  system->xSetSystemCall(system, "open", nullptr);
}

// One damaged byte can change a name in the definition of a table.
TEST_F(Storage, GoesOnWithATableWhoseColumnsHaveOtherNames) {
  for (const auto& [name, kept] : {std::pair("config_Value", true), {"config_walue", false}}) {
    const auto storage = open();
    ASSERT_TRUE(storage->write("k", "v"));
    ASSERT_TRUE(
        storage->execute_raw(fmt::format("ALTER TABLE talvo_config RENAME config_value TO {}", name)));
    EXPECT_EQ(storage->read("k").value(), kept ? std::optional("v") : std::nullopt) << name;
    EXPECT_EQ(storage->put_if("k", "v", "new").value(), "new") << name;
  }
}

TEST_F(Storage, NeverCommitsHalfATransaction) {
  const auto storage = open();
  ASSERT_TRUE(storage->create_table("t", {{"a", "TEXT"}}));
  ASSERT_TRUE(storage->begin_transaction());
  fs::remove(file_);
  EXPECT_FALSE(storage->insert("t", {{"a", "v"}}));
  EXPECT_FALSE(storage->commit_transaction());
  EXPECT_TRUE(open()->select("t").value().empty());
  EXPECT_TRUE(storage->insert("t", {{"a", "v"}})) << "usable again";
}

// What it holds is scrambled at best, with a key that lies beside it.
TEST_F(Storage, IsClosedToAllButTheGroupThatTheMaskAdmits) {
  const fs::path folder = directory_.path() / "new";
  const mode_t mask = umask(002);
  const auto storage = SqliteStorage::open(folder);
  umask(mask);
  ASSERT_TRUE(storage && (*storage)->write("k", "v"));
  EXPECT_EQ(fs::status(folder / "talvo.db").permissions(), fs::perms{0660});
  EXPECT_EQ(fs::status(folder).permissions(), fs::perms{0775});
}

TEST_F(Storage, ReplacesAFileThatMayNotBeReadOnlyForItsOwner) {
  if (!support::AnotherUser::possible()) GTEST_SKIP();
  ASSERT_TRUE(open()->write("k", "v"));
  fs::permissions(directory_.path(), fs::perms::all);
  fs::permissions(file_, fs::perms::none);
  {
    const support::AnotherUser other;
    const auto refused = SqliteStorage::open(directory_.path());
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().kind, Kind::InitializationError);
  }
  EXPECT_EQ(open()->read("k").value(), "v");

  ASSERT_EQ(chown(file_.c_str(), support::AnotherUser::kId, 0), 0);
  const support::AnotherUser owner;
  EXPECT_EQ(open()->read("k").value(), std::nullopt);
}

TEST_F(Storage, TellsWhyThereIsNoDatabase) {
  std::ofstream(directory_.path() / "file") << "x";
  const auto below_a_file = SqliteStorage::open(directory_.path() / "file" / "x");
  EXPECT_EQ(below_a_file.error().text(),
            "Database initialization failed: Failed to create config directory: Not a directory");
  EXPECT_THAT(SqliteStorage::open(directory_.path() / "file").error().text(),
              HasSubstr("Failed to create database at"));
  EXPECT_TRUE(SqliteStorage::open(directory_.path() / "new" / "folder"));
}

}  // namespace
}  // namespace talvo_sdk::storage
