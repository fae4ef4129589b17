// How far a download has come, and whether it is still wanted.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <stop_token>

namespace talvo_sdk::download {

struct DownloadProgress {
  // 0 while the total is unknown.
  std::uint64_t percentage() const { return total.value_or(0) == 0 ? 0 : downloaded * 100 / *total; }

  std::optional<std::uint64_t> total;  // the size of the whole file, if the server has told it
  std::uint64_t downloaded = 0;        // with what an earlier download has left
};

// One for each download. Any thread may cancel; the progress is for the thread that downloads.
class ProgressTracker {
 public:
  void cancel(bool keep_partial);
  bool is_cancelled() const { return cancelled_.stop_requested(); }
  bool should_delete_on_cancel() const { return delete_on_cancel_; }
  // Fires with the cancellation.
  std::stop_token stop_token() const { return cancelled_.get_token(); }

  // A body begins, behind the bytes that are there already.
  void begin(std::uint64_t downloaded, std::optional<std::uint64_t> total);
  // Writes a line into the log for every five percent.
  void add(std::uint64_t bytes);
  const DownloadProgress& get_progress() const { return progress_; }

 private:
  std::stop_source cancelled_;
  std::atomic<bool> delete_on_cancel_ = false;
  DownloadProgress progress_;
  std::uint64_t logged_percentage_ = 0;
};

}  // namespace talvo_sdk::download
