// The processor: when it takes the next item, and what the end of a download means for the queue.
#include "utils/download/download_manager.h"

#include <fmt/chrono.h>

#include "utils/download/log.h"
#include "utils/json/json.h"
#include "utils/text/times.h"

namespace talvo_sdk::download {
namespace {

using namespace std::chrono_literals;

// Retries come on top of the first try. Failures at a count of 0, 1 and 2 put the entry back, and
// the fourth, at a count of 3, ends it.
constexpr int kMostRetries = 3;

// The wait after a try that has brought bytes. There may be any number of those.
constexpr std::chrono::seconds kCutDelay = 3s;

// A closed window is looked at this often, because the window, the zone's offset or the time may change.
constexpr std::chrono::seconds kWindowPoll = 30s;

}  // namespace

DownloadManager::DownloadManager(tasks::Runtime& runtime, Callback callback)
    : runtime_(runtime), callback_(std::move(callback)), downloader_(runtime.clock()) {}

// The task works on the members of this object, so it must have ended before they are destroyed.
DownloadManager::~DownloadManager() {
  processor_.request_stop();
  processor_.wait();
}

void DownloadManager::ensure_processor_started() {
  const std::lock_guard lock(mutex_);
  // The check and the start share one lock, so two callers at once can't start two processors.
  if (!processor_) processor_ = runtime_.start([this](const std::stop_token& stop) { process_queue(stop); });
}

void DownloadManager::add_to_queue(DownloadItem item) {
  const std::lock_guard lock(mutex_);
  queue_.add(std::move(item));
  added_.notify_all();
}

void DownloadManager::stop() {
  manager_log.debug("stop() called");
  std::unique_lock lock(mutex_);
  // Taking the task out under the lock leaves processor_ empty, so a later
  // ensure_processor_started() begins a new one. The queue is emptied in the same step: the
  // running download then finds no entry of its own, and nothing pending follows it.
  tasks::Task processor = std::move(processor_);
  const std::size_t removed = queue_.clear();
  // The processor needs this mutex to finish its item, so waiting for it with the lock held would
  // never end.
  lock.unlock();
  manager_log.debug("Download queue cleared ({} item(s) removed)", removed);
  if (!processor) return;
  processor.request_stop();
  processor.wait();
  manager_log.info("Download processor stopped");
}

void DownloadManager::set_download_time_window(std::optional<DownloadTimeWindow> window) {
  manager_log.info("Download time window set to {}", json::debug(window));
  const std::lock_guard lock(mutex_);
  time_window_ = std::move(window);
}

void DownloadManager::set_throttle_speed(std::optional<std::uint64_t> kbps) {
  manager_log.info("Download throttle speed set to {} kbps", json::debug(kbps));
  const std::lock_guard lock(mutex_);
  speed_limit_ = kbps;
}

// ---- The processor

void DownloadManager::process_queue(const std::stop_token& stop) {
  manager_log.info("Download processor started");
  while (wait_for_pending_item(stop)) {
    runtime_.guard([&] {
      if (!wait_for_download_window(stop)) return;
      if (auto entry = take_next_item()) process_download_item(std::move(*entry), stop);
    });
  }
}

bool DownloadManager::wait_for_pending_item(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  // A stopped wait still gives true when an entry is pending, so the stop is asked for separately.
  // Without that, a manager destroyed with a filled queue would go on to the next item.
  return added_.wait(lock, stop, [this] { return queue_.next() != nullptr; }) && !stop.stop_requested();
}

bool DownloadManager::wait_for_download_window(const std::stop_token& stop) {
  while (!is_window_open()) {
    std::unique_lock lock(mutex_);
    // Repeated at each look, so that an item added during one sleep is marked too if the window is
    // still closed at the next look.
    queue_.let_wait();
    lock.unlock();
    if (!runtime_.clock().sleep_for(kWindowPoll, stop)) return false;
  }
  return true;
}

bool DownloadManager::is_window_open() const {
  std::unique_lock lock(mutex_);
  // A copy, so that the zone lookup and the log run without the lock and a setter on another
  // thread isn't held up.
  const std::optional<DownloadTimeWindow> window = time_window_;
  lock.unlock();
  if (!window) return true;

  const tasks::Clock::WallTime now = runtime_.clock().wall_now();
  const auto offset = times::utc_offset(window->timezone, times::Instant::from(now));
  if (!offset) {
    manager_log.warn("Invalid timezone '{}', allowing download (fail-open)", window->timezone);
    return true;
  }
  // Shifts the time to the zone's and keeps what has passed since local midnight, from 0 to 86399
  // seconds. Midnight UTC with an offset of 9 hours gives 32400, which is 09:00. A window from
  // 09:01 is then 60 seconds away.
  const auto local = std::chrono::floor<std::chrono::seconds>(now + *offset);
  const std::chrono::seconds time_of_day = local - std::chrono::floor<std::chrono::days>(local);
  const std::chrono::seconds wait = window->duration_until_start(time_of_day);
  if (wait == 0s) return true;
  manager_log.info("Current time {:%T} is outside download window {:%R}..{:%R}. Waiting ~{} seconds",
                   time_of_day, window->start, window->end, wait.count());
  return false;
}

// Chooses and marks in one step, so that a newer version finds the entry either waiting or ready to be
// cancelled.
std::optional<DownloadQueueItem> DownloadManager::take_next_item() {
  const std::lock_guard lock(mutex_);
  DownloadQueueItem* const entry = queue_.next();
  if (!entry) return {};
  // The copy is made before the entry is marked: if copying throws, the entry is still pending and
  // not stuck as under way. The copy shares its stop state with the queued entry, so a cancel
  // requested there reaches the running download.
  std::optional<DownloadQueueItem> taken = *entry;
  entry->state = DownloadState::Downloading;
  return taken;
}

void DownloadManager::process_download_item(DownloadQueueItem entry, const std::stop_token& stop) {
  // Joins both reasons to end into one token: a newer version cancels the entry itself, and a stop
  // of the processor is passed on to it. If the stop has come already, this cancels at once.
  const std::stop_callback on_stop(stop, [&entry] { entry.cancel.request_stop(); });
  manager_log.info("Starting download for {} (priority {})", log_name(entry.item), entry.item.priority);
  send({DownloadEvent::Started, entry.item});
  const Result result = download(entry);
  if (result) {
    // The kinds are asked before brought_bytes, because a cancelled or wrong file may have brought
    // bytes too and must not be tried again for that.
    on_completed(entry);
  } else if (result.error().kind == DownloaderError::Cancelled) {
    on_cancelled(entry);
  } else if (result.error().kind == DownloaderError::CheckFailed) {
    remove(entry);  // the same bytes would come again
  } else if (result.error().brought_bytes) {
    on_cut(entry, result.error().text(), stop);
  } else {
    on_failed(entry, result.error().text());
  }
}

Result DownloadManager::download(const DownloadQueueItem& entry) {
  DownloadTask task{entry.item.download_url, entry.item.destination_path, entry.item.check};
  std::unique_lock lock(mutex_);
  task.speed_limit_in_kbps = speed_limit_;
  lock.unlock();
  // When memory runs out the item counts as failed, or it would be under way for good.
  Result result = fail(DownloaderError::from(std::make_error_code(std::errc::not_enough_memory)));
  runtime_.guard([&] { result = downloader_.download(task, entry.cancel.get_token()); });
  return result;
}

void DownloadManager::on_completed(const DownloadQueueItem& entry) {
  manager_log.info("Download completed successfully for {}", log_name(entry.item));
  std::unique_lock lock(mutex_);
  queue_.remove(entry.number);
  // The entries still pending have waited while this file came, so a failure of theirs may now ask
  // for a new link.
  queue_.let_wait();
  lock.unlock();
  send({DownloadEvent::Completed, entry.item});
}

void DownloadManager::on_cancelled(const DownloadQueueItem& entry) {
  manager_log.info("Download cancelled for {}", log_name(entry.item));
  // Finds nothing when add() has dropped the entry for a newer one or stop() has cleared the
  // queue. The event is sent either way.
  if (!remove(entry)) {
    manager_log.debug("Skipping queue removal for '{}' — queued version differs from cancelled v{}",
                      json::debug(entry.item.id), json::debug(entry.item.version));
  }
  send({DownloadEvent::Cancelled, entry.item});
}

// The next try is like any other: it waits for the window, and takes a newer link.
void DownloadManager::on_cut(const DownloadQueueItem& entry, const std::string& error,
                             const std::stop_token& stop) {
  manager_log.warn("Download broke off for {}: {}. Going on in {}s", log_name(entry.item), error,
                   kCutDelay.count());
  // The entry stays marked as downloading during this sleep, so a newer version can still replace
  // it, and the lookup below then finds nothing. The sleep holds up the whole queue, and the retry
  // count is left as it is.
  runtime_.clock().sleep_for(kCutDelay, stop);
  const std::lock_guard lock(mutex_);
  if (DownloadQueueItem* const queued = queue_.find(entry.number)) queued->state = DownloadState::Pending;
}

void DownloadManager::on_failed(const DownloadQueueItem& entry, const std::string& error) {
  std::unique_lock lock(mutex_);
  DownloadQueueItem* const queued = queue_.find(entry.number);
  if (!queued) return;  // nobody wants this version any more
  // The count is read from the queue and not from the copy, because add() may have set it back to
  // 0 during this try. The entry keeps its place, so it goes again before younger ones of the same
  // priority.
  if (queued->retry_count < kMostRetries) {
    queued->state = DownloadState::Pending;
    ++queued->retry_count;
    manager_log.warn("Download failed for {}: {}. Retrying (attempt {}/{})...", log_name(entry.item), error,
                     queued->retry_count, kMostRetries);
    return;
  }
  // A failed entry stays in the queue, where next() passes over it until add() replaces it.
  queued->state = DownloadState::Failed;
  queued->error = error;
  // Read before the lock is released, since the pointer isn't good once another thread changes the
  // queue.
  const bool needs_new_link = queued->has_waited;
  lock.unlock();
  manager_log.error("Download failed for {} after {} attempts: {}", log_name(entry.item), kMostRetries,
                    error);
  send({DownloadEvent::Failed, entry.item, error, needs_new_link});
}

bool DownloadManager::remove(const DownloadQueueItem& entry) {
  const std::lock_guard lock(mutex_);
  return queue_.remove(entry.number);
}

void DownloadManager::send(const DownloadEvent& event) const {
  if (callback_) callback_(event);
}

}  // namespace talvo_sdk::download
