// Fetches one file over HTTP, however large, and goes on where an earlier download of it has ended.
//
//   Downloader downloader(runtime.clock());
//   const Result result = downloader.download({.url = url, .destination = path, .check = has_digest}, stop);
//
// The bytes go into "NAME.tmp". That file gets the destination's name when it is complete and has passed the
// check, so nobody ever finds half a file or a wrong one there, not even after a kill. Downloaders that want
// the same destination take turns, also between processes.
//
// A server that is busy, away or silent for 30 s is asked up to four times, with waits in between. An attempt that
// has brought bytes before it broke off ends the download, and the next download goes on there.
//
// Without a check, bytes from an earlier attempt are kept only if the server's "ETag" is still the same.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "utils/download/downloader_error.h"
#include "utils/download/progress.h"
#include "utils/http/http_client.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::download {

// Whether the file is the one that was asked for. After a stop it ends soon, and its answer doesn't count.
using Check = std::function<bool(const std::filesystem::path& file, const std::stop_token& stop)>;

struct DownloadTask {
  std::string url;
  std::filesystem::path destination;  // in a directory that exists
  Check check = {};                   // none: any file will do
  // In KiB per second, whatever the name says. Limits up to 4000 become a pause after every 4 KiB. 0 is no limit.
  std::optional<std::uint64_t> speed_limit_in_kbps = {};
  std::function<void(const DownloadProgress&)> on_progress = {};  // after each chunk, on the caller's thread
};

class Downloader {
 public:
  explicit Downloader(tasks::Clock& clock);

  // Blocks until the destination exists and has passed the check; one that was there before is checked too.
  // A file that fails is deleted. One download runs at a time, and the stop is like cancel(true).
  Result download(const DownloadTask& task, const std::stop_token& stop);

  // From any thread. The running download, if there is one, ends with Cancelled within a second.
  void cancel(bool keep_partial);

 private:
  class Running;

  tasks::Clock& clock_;
  const http::HttpClient http_client_;

  std::mutex mutex_;
  ProgressTracker* current_ = nullptr;
};

}  // namespace talvo_sdk::download
