// The steps of an attempt, and what each answer to a request for the rest of a file means.
#include "utils/download/attempt.h"

#include <unistd.h>

#include <charconv>
#include <optional>

#include "utils/download/log.h"

namespace talvo_sdk::download {
namespace {

using namespace std::chrono_literals;

constexpr int kPartialContent = 206;
constexpr int kRangeNotSatisfiable = 416;

// How often a download looks whether another one has let go of the partial file.
constexpr std::chrono::milliseconds kLockPoll = 200ms;

// The speed limit is a pause after each chunk of this size: the time that so many bytes take at the limit.
constexpr std::size_t kPacedChunk = 4096;

std::chrono::milliseconds pause_for(std::optional<std::uint64_t> speed_limit_in_kbps) {
  const std::uint64_t bytes_per_second = speed_limit_in_kbps.value_or(0) * 1024;
  return std::chrono::milliseconds(bytes_per_second == 0 ? 0 : kPacedChunk * 1000 / bytes_per_second);
}

std::optional<std::uint64_t> leading_number(std::string_view text) {
  std::uint64_t number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) return {};
  return number;
}

// 1000 for "bytes 1000-1499/1500".
std::optional<std::uint64_t> first_byte(std::string_view content_range) {
  return leading_number(content_range.substr(content_range.find(' ') + 1));
}

bool is_status(const Result& result, int status) {
  return !result && result.error().kind == DownloaderError::HttpError && result.error().status == status;
}

bool is_rejected(const Result& result) {
  return !result && result.error().kind == DownloaderError::CheckFailed;
}

}  // namespace

Attempt::Attempt(const http::HttpClient& http_client, tasks::Clock& clock, const DownloadTask& task,
                 ProgressTracker& tracker)
    : http_client_(http_client),
      clock_(clock),
      task_(task),
      tracker_(tracker),
      stop_(tracker.stop_token()),
      pause_(pause_for(task.speed_limit_in_kbps)) {}

Result Attempt::run() {
  if (Result taken = take_partial_file(); !taken) return taken;
  // Who had the lock before may have finished it.
  if (!file_ || destination_exists()) return check_destination();
  const std::uint64_t size_before = file_->size();
  Result completed = complete_partial_file();
  if (completed) return finish();
  if (is_rejected(completed)) file_->remove();
  const bool is_cut = completed.error().kind == DownloaderError::NetworkError;
  completed.error().brought_bytes = is_cut && file_->size() > size_before;
  return completed;
}

// ---- The files

// Ends without the file when there is no more need for it.
Result Attempt::take_partial_file() {
  while (!destination_exists()) {
    auto file = PartialFile::take(task_.destination);
    if (!file) return fail(file.error());
    file_ = std::move(*file);
    if (file_) break;
    if (!clock_.sleep_for(kLockPoll, stop_)) return fail({DownloaderError::Cancelled});
  }
  return {};
}

bool Attempt::destination_exists() const {
  std::error_code unknown;
  return std::filesystem::exists(task_.destination, unknown);
}

Result Attempt::check_destination() const {
  log.info("File already exists: {}", task_.destination.native());
  Result checked = check(task_.destination);
  if (is_rejected(checked)) unlink(task_.destination.c_str());
  return checked;
}

// Succeeds when the partial file is whole and has passed the check. What an earlier attempt has left may belong
// to another file: then all is fetched once more.
Result Attempt::complete_partial_file() {
  resumes_ = file_->size() > 0;
  if (resumes_) log.info("Resuming from {} bytes", file_->size());
  Result completed = fetch_rest();
  const bool is_useless = is_rejected(completed) || is_status(completed, kRangeNotSatisfiable) ||
                          is_status(completed, kPartialContent);
  if (!resumes_ || !is_useless) return completed;
  log.info("The partial file is of no use, starting afresh");
  return restart("").and_then([this] { return fetch_rest(); });
}

Result Attempt::fetch_rest() {
  Result streamed = stream_to_file();
  // A range is refused when the file is complete already, or too long. Only a check can tell which.
  const bool may_be_complete = task_.check && resumes_ && is_status(streamed, kRangeNotSatisfiable);
  if (!streamed && !may_be_complete) return streamed;
  return check(file_->path());
}

Result Attempt::finish() {
  Result finished = file_->finish();
  if (finished) log.info("Download completed: {}", task_.destination.native());
  return finished;
}

Result Attempt::check(const std::filesystem::path& file) const {
  if (!task_.check || task_.check(file, stop_)) return {};
  return fail({stop_.stop_requested() ? DownloaderError::Cancelled : DownloaderError::CheckFailed});
}

// ---- The request

// Asks for all that the partial file lacks, and appends it.
Result Attempt::stream_to_file() {
  log.debug("Starting download: {} -> {}", http::without_secrets(task_.url), file_->path().native());
  http::Request request{.url = task_.url};
  if (file_->size() > 0) request.headers.emplace_back("Range", fmt::format("bytes={}-", file_->size()));

  Result written;
  const auto goes_on = [&written](Result step) { return (written = std::move(step)).has_value(); };
  bool is_empty = true;
  const auto received = http_client_.download(
      request, [&](const http::Head& head) { return goes_on(begin_body(head)); },
      [&](std::string_view chunk) {
        is_empty = false;
        return goes_on(write_chunk(chunk));
      },
      stop_);
  if (!written) return written;
  if (!received) return fail(DownloaderError::from(received.error()));
  if (is_empty)
    return fail({.kind = DownloaderError::NetworkError, .cause = "empty reply", .unreachable = true});
  return {};
}

// A part that doesn't go on where the file ends is an HttpError with its own status.
Result Attempt::begin_body(const http::Head& head) {
  if (head.status != kPartialContent) {  // the server sends the whole file
    if (Result restarted = restart(head.etag); !restarted) return restarted;
  } else if (!continues_file(head)) {
    return fail({.kind = DownloaderError::HttpError, .status = kPartialContent});
  }
  const auto length = leading_number(head.content_length);
  tracker_.begin(file_->size(), length ? std::optional(file_->size() + *length) : std::nullopt);
  return {};
}

// Without a check only a strong "ETag" tells that both parts are of the same file.
bool Attempt::continues_file(const http::Head& head) const {
  if (first_byte(head.content_range) != file_->size()) return false;
  return !resumes_ || task_.check || (head.etag.starts_with('"') && head.etag == file_->etag());
}

Result Attempt::restart(const std::string& etag) {
  resumes_ = false;
  return file_->clear(etag);
}

Result Attempt::write_chunk(std::string_view chunk) {
  const bool is_paced = pause_ > 0ms;
  while (!chunk.empty() && !tracker_.is_cancelled()) {
    const std::string_view part = is_paced ? chunk.substr(0, kPacedChunk) : chunk;
    chunk.remove_prefix(part.size());
    if (Result appended = file_->append(part); !appended) return appended;
    tracker_.add(part.size());
    if (task_.on_progress) task_.on_progress(tracker_.get_progress());
    if (is_paced) clock_.sleep_for(pause_, stop_);
  }
  if (tracker_.is_cancelled()) return fail({DownloaderError::Cancelled});
  return {};
}

}  // namespace talvo_sdk::download
