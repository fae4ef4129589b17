// The log from its start to its end, and its files over days.
#include "utils/log/log.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <future>
#include <set>
#include <sstream>
#include <thread>

#include "support/manual_clock.h"
#include "support/temporary_directory.h"
#include "utils/log/filter.h"
#include "utils/log/log_file.h"
#include "utils/log/writer.h"

namespace talvo_sdk::logging {
namespace {

using namespace std::chrono_literals;
using support::ManualClock;
using support::TemporaryDirectory;
using testing::ElementsAre;
using testing::MatchesRegex;
namespace fs = std::filesystem;

// Exercises the log in layers: the whole of it through init_logging, Logger and shutdown_logging,
// then the filter alone, LogFile across changes of day, and Writer against a pipe that is not
// being read. Tests of the whole log run their body in a child process, and the parent then
// inspects the files it left in a temporary directory. Where a ManualClock is used, file names
// begin at 2025-06-15, the day on which that clock starts.
const Logger log("talvo_sdk::test", "Tester");
const Logger bare("talvo_sdk::bridge");

std::vector<std::string> lines_of(const fs::path& path) {
  std::ifstream file(path);
  std::vector<std::string> lines;
  for (std::string line; std::getline(file, line);) lines.push_back(line);
  return lines;
}

std::set<std::string> names_in(const fs::path& directory) {
  std::set<std::string> names;
  for (const auto& entry : fs::directory_iterator(directory)) names.insert(entry.path().filename());
  return names;
}

// The log starts and ends once in the life of a process.
void in_own_process(const std::function<void()>& body) {
  // The child leaves with 0 only if the body runs to its end, so a body reports trouble by exiting
  // with another code. Variables it changes are lost to the parent; files it writes are not.
  EXPECT_EXIT((body(), std::exit(0)), testing::ExitedWithCode(0), "");
}

TEST(Log, WritesWhatTheFilterLetsThroughFromStartToEnd) {
  const TemporaryDirectory directory;
  const fs::path logs = directory.path() / "storage/logs";
  in_own_process([&] {
    ManualClock clock;
    setenv("TALVO_LOG", "info,talvo_sdk::bridge=debug", 1);
    log.error("before the start");
    // A plain file where a directory is needed makes the first start below fail.
    std::ofstream(directory.path() / "file") << "in the way";
    if (init_logging(directory.path() / "file/logs", clock)) std::exit(1);  // and the next call tries again
    // A start while the log already runs succeeds too, but the log stays in the first directory.
    if (!init_logging(logs, clock) || !init_logging(directory.path() / "other", clock)) std::exit(2);
    log.info("{} of {}, count={}", 1, "two", 3);
    log.debug("filtered");
    log.warn("careful");
    bare.debug("lower case");
    // text() takes the message as it is, so the braces must arrive unchanged instead of asking for
    // an argument.
    bare.text(Level::Error, "x{}y");
    shutdown_logging();
    log.error("after the end");
    if (!init_logging(logs, clock)) std::exit(3);
    log.error("still after the end");
    shutdown_logging();
  });
  const std::string begin = R"(\[2025-06-15T00:00:00\.000Z\] \[[0-9]+\] )";
  EXPECT_THAT(lines_of(logs / "TalvoSdk.2025-06-15.log"),
              ElementsAre(MatchesRegex(begin + R"(\[INFO \] Tester: 1 of two, count=3)"),
                          MatchesRegex(begin + R"(\[WARN \] Tester: careful)"),
                          MatchesRegex(begin + R"(\[DEBUG\] lower case)"),
                          MatchesRegex(begin + R"(\[ERROR\] x\{\}y)")));
  // The iterator throws for a missing directory, so "other" must exist and hold no file.
  EXPECT_THAT(names_in(directory.path() / "other"), testing::IsEmpty());
}

TEST(Log, FiltersByTheLongestPrefixOfTheTarget) {
  constexpr std::string_view kTarget = "talvo_sdk::storage";
  // Each level is what kTarget gets. In the third case all three directives match and the longest
  // prefix wins, hence Trace. In the fifth nothing matches and there is no general level, hence
  // Off. The last three are malformed, and the whole text then counts as "info".
  const std::pair<std::string_view, Level> cases[] = {
      {"info", Level::Info},
      {" WARN ", Level::Warn},
      {"talvo_sdk::storage=trace,talvo_sdk=error,info", Level::Trace},
      {"info,talvo_sdk::user=debug", Level::Info},
      {"talvo_sdk::user=debug", Level::Off},
      {"talvo_sdk=off", Level::Off},
      {"error,talvo_sdk::storage=loud", Level::Info},
      {"error,=debug", Level::Info},
      {"error,,", Level::Info},
  };
  for (const auto& [directives, least] : cases)
    EXPECT_EQ(Filter(directives).least(kTarget), least) << directives;
}

TEST(LogFile, BeginsAnewEachDayAndKeepsFifteen) {
  const TemporaryDirectory directory;
  const auto path = [&](const std::string& name) { return directory.path() / name; };
  // Creates "30" first and "15" last, so the names fall while the age rises and an order by name
  // would delete the wrong ones. Opening today's file leaves room for 14 of these 16, so "30" and
  // "29" must go; the pause sets just those two apart.
  for (int i = 0; i < 16; ++i) {
    if (i == 2)
      std::this_thread::sleep_for(20ms);  // times of creation advance in steps of a few milliseconds
    std::ofstream(path(fmt::format("TalvoSdk.{}.log", 30 - i))) << i;
  }
  std::ofstream(path("OtherSdk.log")) << "x";

  ManualClock clock;
  LogFile file(directory.path(), clock);
  ASSERT_TRUE(file.open());
  std::set<std::string> names = names_in(directory.path());
  EXPECT_EQ(names.size(), 16);
  EXPECT_TRUE(names.contains("OtherSdk.log"));
  EXPECT_FALSE(names.contains("TalvoSdk.30.log") || names.contains("TalvoSdk.29.log")) << "the oldest";

  file.write("late\n");
  clock.advance(24h);
  file.write("early\n");
  // A day that lies behind the open file opens nothing: the line stays in the file of the 16th.
  clock.set_wall(clock.wall_now() - 24h);
  file.write("the clock was put back\n");
  EXPECT_THAT(lines_of(path("TalvoSdk.2025-06-15.log")), ElementsAre("late"));
  EXPECT_THAT(lines_of(path("TalvoSdk.2025-06-16.log")), ElementsAre("early", "the clock was put back"));

  fs::create_directory(path("TalvoSdk.2025-06-17.log"));  // so that this day has no file
  clock.advance(48h);
  file.write("homeless\n");
  EXPECT_EQ(lines_of(path("TalvoSdk.2025-06-16.log")).back(), "homeless");

  // Back on the 16th, a second LogFile must append: three lines are there already, and its own is
  // the fourth.
  clock.set_wall(clock.wall_now() - 24h);
  LogFile second(directory.path(), clock);
  ASSERT_TRUE(second.open());
  second.write("behind the rest\n");
  EXPECT_EQ(lines_of(path("TalvoSdk.2025-06-16.log")).size(), 4);
}

TEST(LogFile, IsClosedToAllButTheGroupThatTheMaskAdmits) {
  const TemporaryDirectory directory;
  const fs::path logs = directory.path() / "storage/logs";
  in_own_process([&] {
    // With this mask a file requested with 0666 would come out as 0664, so the 0660 expected below
    // shows that others are excluded by the request itself.
    umask(002);
    if (!init_logging(logs)) std::exit(1);
    shutdown_logging();
  });
  EXPECT_EQ(fs::status(logs.parent_path()).permissions(), fs::perms{0775});
  EXPECT_EQ(fs::status(logs).permissions(), fs::perms{0775});
  const fs::path file = fs::directory_iterator(logs)->path();
  EXPECT_EQ(fs::status(file).permissions(), fs::perms{0660});
}

TEST(LogFile, WritesThroughNoLinkAndWaitsForNoReaderOfAPipe) {
  const TemporaryDirectory directory;
  const fs::path path = directory.path() / "TalvoSdk.2025-06-15.log";
  std::ofstream(directory.path() / "private") << "mine";
  fs::create_symlink("private", path);
  ManualClock clock;
  EXPECT_FALSE(LogFile(directory.path(), clock).open());

  fs::remove(path);
  // Opening a pipe for writing normally blocks until somebody reads it; here open() must return
  // with a failure instead.
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  EXPECT_FALSE(LogFile(directory.path(), clock).open());
}

TEST(LogFile, BeginsANewLineAfterTheDiskWasFull) {
  const TemporaryDirectory directory;
  ManualClock clock;
  LogFile file(directory.path(), clock);
  ASSERT_TRUE(file.open());
  // By default this signal ends the process when a file outgrows the limit; ignored, it lets the
  // write fail with an error.
  signal(SIGXFSZ, SIG_IGN);
  rlimit sizes;
  getrlimit(RLIMIT_FSIZE, &sizes);
  // Eight bytes hold "whole\n" and "to". The hard limit stays as it was, so that the soft one can
  // be raised again.
  const rlimit few{.rlim_cur = 8, .rlim_max = sizes.rlim_max};
  setrlimit(RLIMIT_FSIZE, &few);
  file.write("whole\ntorn\n");
  file.write("lost\n");
  setrlimit(RLIMIT_FSIZE, &sizes);
  file.write("next\n");
  // Shows that the missing line end is supplied once, before "next", and not before each later
  // write.
  file.write("last\n");
  EXPECT_THAT(lines_of(directory.path() / "TalvoSdk.2025-06-15.log"),
              ElementsAre("whole", "to", "next", "last"));
}

std::string read_to_end(int file) {
  std::string text;
  char buffer[65536];
  for (ssize_t size; (size = read(file, buffer, sizeof buffer)) > 0;) text.append(buffer, size);
  return text;
}

// A pipe that nobody reads stands for a disk that hangs.
TEST(LogWriter, DropsLinesRatherThanWaitForTheDisk) {
  const TemporaryDirectory directory;
  const fs::path path = directory.path() / "TalvoSdk.2025-06-15.log";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  // Without O_NONBLOCK this would wait for a writer. The reader has to exist before the log file
  // is opened; the flag is then cleared so that read() waits for data.
  const int pipe = open(path.c_str(), O_RDONLY | O_NONBLOCK);
  fcntl(pipe, F_SETFL, 0);

  constexpr int kThreads = 4;
  constexpr int kLines = 100'000;
  // Outlives the block because the reader sees the end of the pipe only when the LogFile has
  // closed its side.
  std::future<std::string> written;
  {
    ManualClock clock;
    LogFile file(directory.path(), clock);
    ASSERT_TRUE(file.open());
    Writer writer(file, clock);
    ASSERT_TRUE(writer.start());
    {
      // The threads join at the end of this inner block, so all calls of add() are over before
      // finish().
      std::vector<std::jthread> threads;
      for (int thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&writer, thread] {
          for (int i = 0; i < kLines; ++i)
            writer.add(Level::Info, "", "{} {}", fmt::make_format_args(thread, i));
        });
      }
    }
    // The pipe is full and the writing thread is stuck in it, so the short wait fails. Once
    // something reads, the second call can succeed.
    EXPECT_FALSE(writer.finish(1ms));
    written = std::async(std::launch::async, read_to_end, pipe);
    EXPECT_TRUE(writer.finish(60s));
  }

  std::istringstream lines(written.get());
  close(pipe);
  int count = 0;
  int last[kThreads] = {-1, -1, -1, -1};
  std::string time, id, level, bracket;
  // The level is padded to "[INFO ]", which the stream reads as two words; `bracket` takes the
  // second. Numbers may have gaps where lines were dropped, but must rise within a thread.
  for (int thread, number; lines >> time >> id >> level >> bracket >> thread >> number; ++count) {
    ASSERT_GT(number, std::exchange(last[thread], number)) << "the order of a thread's lines changed";
  }
  // At least one full queue must arrive, and fewer than the 400,000 lines added, or nothing was
  // dropped.
  EXPECT_GE(count, 128'000);
  EXPECT_LT(count, kThreads * kLines);
}

}  // namespace
}  // namespace talvo_sdk::logging
