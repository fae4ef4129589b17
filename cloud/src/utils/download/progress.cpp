// What the log hears of a running download.
#include "utils/download/progress.h"

#include "utils/download/log.h"

namespace talvo_sdk::download {
namespace {

constexpr std::uint64_t kPercentBetweenLines = 5;

}  // namespace

// The flag is set first, so that whoever sees the cancellation also sees what becomes of the file.
void ProgressTracker::cancel(bool keep_partial) {
  if (keep_partial) {
    log.info("Download cancelled, temp file kept for resume");
  } else {
    log.info("Download cancelled, temp file will be deleted");
    delete_on_cancel_ = true;
  }
  cancelled_.request_stop();
}

void ProgressTracker::begin(std::uint64_t downloaded, std::optional<std::uint64_t> total) {
  progress_.downloaded = downloaded;
  if (total) progress_.total = total;
  logged_percentage_ = 0;
}

void ProgressTracker::add(std::uint64_t bytes) {
  progress_.downloaded += bytes;
  if (progress_.percentage() < logged_percentage_ + kPercentBetweenLines) return;
  logged_percentage_ = progress_.percentage();
  log.info("Progress {}% ({}/{} bytes)", logged_percentage_, progress_.downloaded,
           progress_.total.value_or(0));
}

}  // namespace talvo_sdk::download
