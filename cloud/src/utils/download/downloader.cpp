// One download at a time: its attempts, and what a cancellation leaves behind.
#include "utils/download/downloader.h"

#include "utils/download/attempt.h"
#include "utils/download/log.h"
#include "utils/download/partial_file.h"
#include "utils/download/retry.h"

namespace talvo_sdk::download {
namespace {

using namespace std::chrono_literals;

// Runs a download as repeated attempts under one tracker, which gathers the caller's stop and
// cancel() into a single stop token. Running enters the tracker in current_ under mutex_, and
// cancel() reads it under the same lock. A cancellation deletes the partial file only once
// with_retry has returned, so that no attempt is still writing to it.
constexpr http::HttpClientConfig kPatience{.connect_timeout = 10s, .timeout = 30s};

// A file that another download has taken meanwhile stays.
void delete_partial_file(const std::filesystem::path& destination) {
  const auto file = PartialFile::take(destination);
  if (!file || !*file) return;
  (*file)->remove();
  log.info("Temp file deleted after cancellation");
}

}  // namespace

// Makes a download the one that cancel() reaches, unless there is one already.
class Downloader::Running {
 public:
  Running(Downloader& downloader, ProgressTracker& tracker) : downloader_(downloader) {
    const std::lock_guard lock(downloader_.mutex_);
    is_current_ = downloader_.current_ == nullptr;
    if (is_current_) downloader_.current_ = &tracker;
  }
  ~Running() {
    const std::lock_guard lock(downloader_.mutex_);
    // A refused download must leave the pointer alone, or the one that runs could no longer be
    // cancelled.
    if (is_current_) downloader_.current_ = nullptr;
  }
  Running(const Running&) = delete;

  explicit operator bool() const { return is_current_; }

 private:
  Downloader& downloader_;
  bool is_current_ = false;
};

Downloader::Downloader(tasks::Clock& clock) : clock_(clock), http_client_("", {}, kPatience) {}

Result Downloader::download(const DownloadTask& task, const std::stop_token& stop) {
  ProgressTracker tracker;
  // Declared after the tracker and so destroyed before it. Its destructor waits for the mutex, so
  // cancel() can't hold on to a tracker that is gone.
  const Running running(*this, tracker);
  if (!running) return fail({DownloaderError::AlreadyInProgress});
  // A stop that was requested before this line runs the callback at once.
  const std::stop_callback on_stop(stop, [&tracker] { tracker.cancel(true); });

  Result result = with_retry(RetryConfig(), clock_, tracker.stop_token(),
                             [&] { return Attempt(http_client_, clock_, task, tracker).run(); });
  if (!result && result.error().kind == DownloaderError::Cancelled) {
    log.warn("Download cancelled by user");
    if (tracker.should_delete_on_cancel()) delete_partial_file(task.destination);
  }
  return result;
}

void Downloader::cancel(bool keep_partial) {
  const std::lock_guard lock(mutex_);
  if (current_) current_->cancel(keep_partial);
}

}  // namespace talvo_sdk::download
