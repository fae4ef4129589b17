// Downloads from a real server that answers well, badly or half, into a real directory.
#include "utils/download/downloader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <future>
#include <thread>

#include "loopback/server.h"
#include "support/files.h"
#include "support/log_of.h"
#include "support/manual_clock.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::download {
namespace {

using namespace std::chrono_literals;
using loopback::Gate;
using loopback::Reply;
using std::filesystem::exists;
using support::content_of;
using support::write_file;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Ranges = std::vector<std::string>;

// Runs a Downloader against a loopback server in a temporary directory and looks at result texts,
// files left behind and the Range headers of the requests. A test builds a Download, which serves
// kFile and accepts nothing else by default, then changes replies, check or partial file before
// run() or start(). Waits go through a ManualClock, so a test that expects one starts the download
// on another thread, awaits the sleeper and advances the clock. The letter in kFile changes at
// byte 1000, so a tail joined at the wrong place shows in the content.
const std::string kFile = std::string(1000, 'a') + std::string(500, 'b');

struct Download {
  Download() { server.on("GET /file", Reply{.body = kFile}); }
  // After a failed ASSERT a download may still be waiting. Without this stop, the destructor of
  // the future would wait for it without end.
  ~Download() { stop.request_stop(); }

  // "ok", or the error's text.
  std::string run() { return text_of(downloader.download(task, stop.get_token())); }
  void start() {
    running = std::async(std::launch::async, [this] { return run(); });
  }
  // What has come of start().
  std::string outcome() {
    if (running.wait_for(30s) == std::future_status::ready) return running.get();
    stop.request_stop();
    return "none after half a minute; it ended with " + running.get();
  }
  static std::string text_of(const Result& result) { return result ? "ok" : result.error().text(); }

  Ranges ranges() const {
    Ranges ranges;
    for (const auto& request : server.requests()) ranges.push_back(request.header("Range").value_or("all"));
    return ranges;
  }

  support::ManualClock clock;
  loopback::Server server;
  const support::TemporaryDirectory directory;
  const std::filesystem::path file = directory.path() / "model";
  const std::filesystem::path partial = directory.path() / "model.tmp";
  // The query is there to be looked for: neither an error text nor the log may contain SECRET.
  DownloadTask task{.url = server.url("/file?key=SECRET"),
                    .destination = file,
                    .check = [](const auto& path, const auto&) { return content_of(path) == kFile; }};
  Downloader downloader{clock};
  std::stop_source stop;
  // Declared last and so destroyed first. A future from std::async waits for its thread, which
  // still uses the members above.
  std::future<std::string> running;
};

TEST(Downloader, GoesOnWithWhateverAnEarlierDownloadHasLeft) {
  // Starts at 900 although 1000 was asked for. Appended as it is, it would put 100 bytes in twice.
  const Reply elsewhere{
      .status = 206, .headers = {{"Content-Range", "bytes 900-1499/1500"}}, .body = kFile.substr(900)};
  // A second entry in ranges means that the kept bytes were given up and the whole file was asked
  // for. The 1000 bytes of x plus the last 500 of kFile have the right size, so only the check can
  // tell that they are wrong.
  const struct {
    std::string name;
    std::string left;
    Reply first_reply;
    Ranges ranges;
  } cases[] = {
      {"nothing", "", {.body = kFile}, {"all"}},
      {"a part", kFile.substr(0, 1000), {.body = kFile}, {"bytes=1000-"}},
      {"a server without ranges", kFile.substr(0, 1000), {.body = kFile, .ranges = false}, {"bytes=1000-"}},
      {"a range from elsewhere", kFile.substr(0, 1000), elsewhere, {"bytes=1000-", "all"}},
      {"everything", kFile, {.body = kFile}, {"bytes=1500-"}},
      {"too much", kFile + "c", {.body = kFile}, {"bytes=1501-", "all"}},
      {"the beginning of another file", std::string(1000, 'x'), {.body = kFile}, {"bytes=1000-", "all"}},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    Download download;
    if (!each.left.empty()) write_file(download.partial, each.left);
    download.server.on("GET /file", each.first_reply, Reply{.body = kFile});
    DownloadProgress last;
    download.task.on_progress = [&](const DownloadProgress& progress) { last = progress; };

    EXPECT_EQ(download.run(), "ok");
    EXPECT_EQ(content_of(download.file), kFile);
    EXPECT_FALSE(exists(download.partial));
    EXPECT_EQ(download.ranges(), each.ranges);
    // With all 1500 bytes there already, no chunk arrives to report, so last has nothing to show.
    if (each.left == kFile) continue;
    EXPECT_EQ(last.downloaded, 1500);
    EXPECT_EQ(last.total, 1500);
  }
}

TEST(Downloader, GoesOnUncheckedOnlyWithTheSameVersionOfTheFile) {
  const auto reply = [](std::string etag, std::string body) {
    return Reply{.headers = {{"ETag", std::move(etag)}}, .body = std::move(body)};
  };
  // Only a strong tag that is the same both times lets the second run keep its 700 bytes. A weak
  // one, with W/, doesn't promise identical bytes, and an empty one says nothing.
  const struct {
    std::string before, after;
    Ranges ranges;
  } cases[] = {
      {R"("1")", R"("1")", {"all", "bytes=700-"}},
      {R"("1")", R"("2")", {"all", "bytes=700-", "all"}},
      {R"(W/"1")", R"(W/"1")", {"all", "bytes=700-", "all"}},
      {"", "", {"all", "bytes=700-", "all"}},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.before + each.after);
    Download download;
    download.task.check = {};
    // Two requests mean that the 700 bytes are kept, so they must be the beginning of kFile.
    // Otherwise they are x, which would show in the result if they survived.
    const bool is_same = each.ranges.size() == 2;
    Reply first = reply(each.before, is_same ? kFile : std::string(1500, 'x'));
    // The 700 bytes rule out a retry, so run() returns without a wait on a clock that nobody
    // advances.
    first.cut_after = 700;
    download.server.on("GET /file", first, reply(each.after, kFile));
    EXPECT_THAT(download.run(), testing::StartsWith("NetworkError("));
    EXPECT_EQ(download.run(), "ok");
    EXPECT_TRUE(content_of(download.file) == kFile);
    EXPECT_EQ(download.ranges(), each.ranges);
  }
}

TEST(Downloader, TakesNoEmptyReplyForAFile) {
  for (const bool has_part : {false, true}) {
    Download download;
    download.task.check = {};
    if (has_part) write_file(download.partial, "part");
    // A 204 is a success without a body. With no check to reject an empty file, the downloader
    // itself has to wait 3 s and ask again.
    download.server.on("GET /file", Reply{.status = 204}, Reply{.body = kFile});
    download.start();
    ASSERT_TRUE(download.clock.await_sleeper(3s));
    download.clock.advance(3s);
    EXPECT_EQ(download.outcome(), "ok");
    EXPECT_EQ(content_of(download.file), kFile);
  }
}

TEST(Downloader, TrustsNoCompletePartialFileThatItCannotCheck) {
  Download download;
  download.task.check = {};
  // As long as kFile, so the size gives nothing away, and written without an ETag.
  write_file(download.partial, std::string(1500, 'x'));
  EXPECT_EQ(download.run(), "ok");
  EXPECT_EQ(content_of(download.file), kFile);
}

TEST(Downloader, NamesAFileOnlyAfterItsCheckAndDeletesOneThatFails) {
  Download download;
  download.task.check = [&](const auto& path, const auto&) {
    // The first run checks the partial file while the destination doesn't exist yet. The second
    // checks the destination itself.
    EXPECT_EQ(exists(download.file), path == download.file);
    return false;
  };
  EXPECT_EQ(download.run(), "CheckFailed");
  EXPECT_TRUE(std::filesystem::is_empty(download.directory.path()));

  write_file(download.file, "there before");
  EXPECT_EQ(download.run(), "CheckFailed");
  EXPECT_TRUE(std::filesystem::is_empty(download.directory.path()));
  // The second run ends with the failed check of the file that was there, without a request.
  EXPECT_THAT(download.ranges(), ElementsAre("all"));
}

TEST(Downloader, KeepsTheBytesWhenTheCheckIsStopped) {
  Download download;
  // The first request_stop() returns true, so the check stops the download and answers false in
  // one go. If that answer counted, the complete file would be deleted as a wrong one.
  download.task.check = [&](const auto&, const auto&) { return !download.stop.request_stop(); };
  EXPECT_EQ(download.run(), "Cancelled");
  EXPECT_EQ(content_of(download.partial), kFile);
  EXPECT_FALSE(exists(download.file));
}

TEST(Downloader, ReturnsAtOnceWhatAnotherAttemptWouldNotMend) {
  Download download;
  // The body of the 404 never ends, so run() comes back only if nobody tries to read it all.
  download.server.on("GET /file", Reply{.status = 404, .body = "no such file", .endless = true},
                     Reply{.body = kFile, .cut_after = 700});
  EXPECT_EQ(download.run(), R"(HttpError { status: 404, message: "Not Found" })");
  EXPECT_TRUE(std::filesystem::is_empty(download.directory.path()));

  EXPECT_THAT(download.run(), testing::AllOf(testing::StartsWith("NetworkError("), Not(HasSubstr("SECRET"))));
  EXPECT_EQ(content_of(download.partial), kFile.substr(0, 700));

  std::filesystem::remove(download.partial);
  // PartialFile opens with O_NOFOLLOW, so a link under its name is an error and the target isn't
  // created. That happens before any request, hence two requests for three runs.
  std::filesystem::create_symlink(download.directory.path() / "target", download.partial);
  EXPECT_THAT(download.run(), testing::StartsWith("IoError("));
  EXPECT_FALSE(exists(download.directory.path() / "target"));
  EXPECT_EQ(download.ranges().size(), 2);
}

TEST(Downloader, AsksABusyOrAbsentServerFourTimes) {
  Download download;
  download.server.on("GET /file", Reply{.status = 0}, Reply{.status = 429}, Reply{.status = 503});
  download.start();
  // The waits of RetryConfig: 3 s times 1, 2 and 4. None follows the fourth attempt.
  for (const auto delay : {3s, 6s, 12s}) {
    ASSERT_TRUE(download.clock.await_sleeper(delay));
    download.clock.advance(delay);
  }
  EXPECT_EQ(download.outcome(), "MaxRetriesExceeded { attempts: 4 }");
  EXPECT_EQ(download.ranges().size(), 4);
}

TEST(Downloader, LeavesAFullDiskAsItWas) {
  Download download;
  write_file(download.partial, kFile.substr(0, 300));
  // By default this signal ends the process. Ignored, it lets write() fail with EFBIG, the "File
  // too large" below.
  signal(SIGXFSZ, SIG_IGN);
  rlimit sizes{};
  getrlimit(RLIMIT_FSIZE, &sizes);
  // With 300 bytes there already, the file can grow by 400 before a write fails.
  const rlimit few{.rlim_cur = 700, .rlim_max = sizes.rlim_max};
  setrlimit(RLIMIT_FSIZE, &few);
  const std::string result = download.run();
  // The limit holds for the whole process, so it goes before anything else writes a file.
  setrlimit(RLIMIT_FSIZE, &sizes);
  EXPECT_EQ(result, R"(IoError("File too large"))");
  // The failed append() empties the file through give_up(), and the destructor of PartialFile
  // removes it because its size is 0.
  EXPECT_TRUE(std::filesystem::is_empty(download.directory.path()));
  EXPECT_EQ(download.run(), "ok");
}

// Its owner may move it away at any moment, also between two looks at it.
TEST(Downloader, SurvivesThatTheFileComesAndGoes) {
  Download download;
  download.task.check = {};
  download.task.url = "nowhere";
  // Declared after the download, so it is stopped and joined before the directory is deleted.
  std::jthread owner([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      write_file(download.file);
      std::filesystem::remove(download.file);
    }
  });
  // The results depend on the moment and aren't compared. What counts is that no run throws or
  // crashes.
  for (int i = 0; i < 20'000; ++i) download.run();
}

TEST(Downloader, IsCancelledWhileTheServerIsSilentAndWhileItWaitsForTheNextAttempt) {
  for (const bool keep_partial : {true, false}) {
    for (const bool is_silent : {true, false}) {
      Download download;
      // An empty partial file would be removed in any case, so keeping and deleting differ only if
      // it has bytes.
      write_file(download.partial, kFile.substr(0, 100));
      download.server.on("GET /file", is_silent ? Reply{.hold = Gate()} : Reply{.status = 503});
      download.start();
      download.server.wait_for("GET /file");
      ASSERT_TRUE(is_silent || download.clock.await_sleeper(3s));
      // The refused call must also leave current_ as it is, or the cancel() below would reach
      // nobody.
      EXPECT_EQ(download.run(), "AlreadyInProgress");

      download.downloader.cancel(keep_partial);
      EXPECT_EQ(download.outcome(), "Cancelled");
      EXPECT_EQ(exists(download.partial), keep_partial);
    }
  }
}

TEST(Downloader, TakesTurnsWithAnotherThatWantsTheSameFile) {
  Download first;
  Gate gate;
  // Holds the first download in the middle of the body, with the lock on its partial file.
  first.server.on("GET /file", Reply{.body = kFile, .hold = gate, .hold_after = 600});
  first.start();
  first.server.wait_for("GET /file");

  Download second;
  // Same link and destination, so requests of both would show up at the first one's server.
  second.task = first.task;
  second.start();
  // The lock is taken, and the second download looks again every 200 ms.
  ASSERT_TRUE(second.clock.await_sleeper(200ms));
  second.downloader.cancel(false);
  EXPECT_EQ(second.outcome(), "Cancelled");
  EXPECT_TRUE(exists(first.partial));  // it is not the second one's to delete

  second.start();
  ASSERT_TRUE(second.clock.await_sleeper(200ms));
  gate.open();
  EXPECT_EQ(first.outcome(), "ok");
  // On waking, the second finds the finished destination and only checks it, so the server has
  // seen a single request.
  second.clock.advance(200ms);
  EXPECT_EQ(second.outcome(), "ok");
  EXPECT_EQ(content_of(first.file), kFile);
  EXPECT_FALSE(exists(first.partial));
  EXPECT_THAT(first.ranges(), ElementsAre("all"));
}

TEST(Downloader, PausesAfterEveryFourKibibytesWhileALimitIsSet) {
  Download download;
  download.task.check = {};
  // At 100 KiB per second, 4 KiB take 40 ms.
  download.task.speed_limit_in_kbps = 100;
  download.server.on("GET /file", Reply{.body = std::string(100'000, 'x')});
  download.start();
  for (std::uintmax_t pauses = 1; pauses <= 3; ++pauses) {
    ASSERT_TRUE(download.clock.await_sleeper(40ms));
    EXPECT_LE(file_size(download.partial), pauses * 4096);
    download.clock.advance(40ms);
  }
  download.downloader.cancel(true);
  EXPECT_EQ(download.outcome(), "Cancelled");

  // The clock stands still, so none of these pauses.
  for (const std::uint64_t limit : {std::uint64_t{0}, std::uint64_t{4001}, std::uint64_t{1} << 54}) {
    download.task.speed_limit_in_kbps = limit;
    EXPECT_EQ(download.run(), "ok");
    // Otherwise the next run would find the file there and download nothing.
    std::filesystem::remove(download.file);
  }
}

TEST(Downloader, KeepsALargeFileOutOfMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers keep freed memory";
#endif
  const auto peak_in_kib = [] {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    // On Linux this is the highest use so far, in KiB. It never falls, so the difference shows how
    // far the download has pushed it up.
    return usage.ru_maxrss;
  };
  Download download;
  download.server.on("GET /file", Reply{.body = std::string(1 << 16, 'x'), .endless = true});
  download.task.on_progress = [&](const DownloadProgress& progress) {
    if (progress.downloaded > 200'000'000) download.stop.request_stop();
  };
  const long before = peak_in_kib();
  EXPECT_EQ(download.run(), "Cancelled");
  // 32 << 10 KiB are 32 MiB, about a sixth of the 200 MB that have come by then.
  EXPECT_LT(peak_in_kib() - before, 32 << 10);
}

TEST(Downloader, LogsItsProgressButNoSecretOfTheLink) {
  const std::string log = support::log_of([] {
    Download download;
    // The 403 ends the first run without a retry and leaves the 1000 bytes to the second, so the
    // log covers a failure and a success.
    download.server.on("GET /file", Reply{.status = 403}, Reply{.body = kFile});
    write_file(download.partial, kFile.substr(0, 1000));
    download.run();
    download.run();
  });
  EXPECT_THAT(log, HasSubstr("Downloader: Resuming from 1000 bytes"));
  EXPECT_THAT(log, HasSubstr("Downloader: Progress 100% (1500/1500 bytes)"));
  EXPECT_THAT(log, Not(HasSubstr("SECRET")));
}

}  // namespace
}  // namespace talvo_sdk::download
