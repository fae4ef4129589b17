// Works through a queue of downloads in the background, one at a time and the most important first.
//
//   DownloadManager manager(runtime, [](const DownloadEvent& event) { ... });
//   manager.ensure_processor_started();
//   manager.add_to_queue({.download_url = url, .destination_path = path, .id = "NC", .queue_key = "NC"});
//
// An item that fails is tried three more times, each time with all attempts of the downloader. Then it rests
// until it is added again. A try that has brought bytes doesn't count. A file that fails its check is dropped at
// once, without an event.
//
// Any thread may call, but the owner doesn't start the processor while a stop is under way.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "utils/download/download_queue.h"
#include "utils/download/downloader.h"
#include "utils/download/time_window.h"
#include "utils/tasks/runtime.h"

namespace talvo_sdk::download {

struct DownloadEvent {
  enum Kind : std::uint8_t {
    Started,  // each time that the item is tried
    Completed,
    Failed,  // for good
    Cancelled,
  };

  Kind kind;
  const DownloadItem& item;
  std::string error = {};       // why it has Failed
  bool needs_new_link = false;  // its link may have expired since it came: add it again
};

class DownloadManager {
 public:
  // Called on the processor's thread, in the order of the events and without a lock. It returns quickly.
  using Callback = std::function<void(const DownloadEvent&)>;

  // Starts nothing.
  DownloadManager(tasks::Runtime& runtime, Callback callback);
  ~DownloadManager();

  // Starts the task that downloads, unless it runs.
  void ensure_processor_started();
  // See DownloadQueue::add for an item that meets an earlier one.
  void add_to_queue(DownloadItem item);
  // Empties the queue and returns when the processor has ended, so no event follows. Partial files stay.
  void stop();

  // Both count from the next item on: a running download goes on as it began.
  void set_download_time_window(std::optional<DownloadTimeWindow> window);
  void set_throttle_speed(std::optional<std::uint64_t> kbps);

 private:
  // ---- The processor

  void process_queue(const std::stop_token& stop);
  bool wait_for_pending_item(const std::stop_token& stop);
  bool wait_for_download_window(const std::stop_token& stop);
  bool is_window_open() const;
  std::optional<DownloadQueueItem> take_next_item();
  void process_download_item(DownloadQueueItem entry, const std::stop_token& stop);
  Result download(const DownloadQueueItem& entry);
  void on_completed(const DownloadQueueItem& entry);
  void on_cancelled(const DownloadQueueItem& entry);
  void on_cut(const DownloadQueueItem& entry, const std::string& error, const std::stop_token& stop);
  void on_failed(const DownloadQueueItem& entry, const std::string& error);
  bool remove(const DownloadQueueItem& entry);
  void send(const DownloadEvent& event) const;

  tasks::Runtime& runtime_;
  const Callback callback_;
  Downloader downloader_;

  mutable std::mutex mutex_;  // for all below; never held during a download or a callback
  std::condition_variable_any added_;
  DownloadQueue queue_;
  std::optional<DownloadTimeWindow> time_window_;
  std::optional<std::uint64_t> speed_limit_;
  tasks::Task processor_;
};

}  // namespace talvo_sdk::download
