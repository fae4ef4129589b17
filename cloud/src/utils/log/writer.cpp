// The form of the lines, and the queue between those who log and the thread that writes.
#include "utils/log/writer.h"

#include <pthread.h>

#include <array>
#include <utility>

#include "utils/text/times.h"

namespace talvo_sdk::logging {
namespace {

constexpr std::size_t kMostLines = 128'000;

// What a burst has made the queue grow to is given back beyond this.
constexpr std::size_t kKeptCapacity = 1 << 20;

// "2025-06-15T08:00:00", made anew once a second on each thread.
std::string_view text_of(std::int64_t second) {
  // Without a destructor, so that even the last destructors of a process can log.
  thread_local struct {
    std::int64_t second = -1;
    std::array<char, 19> text;
  } last;
  if (second != last.second) {
    times::to_text({second}).copy(last.text.data(), last.text.size());
    last.second = second;
  }
  return {last.text.data(), last.text.size()};
}

}  // namespace

Writer::~Writer() {
  close();
}

bool Writer::start() {
  tasks::Task task = thread_.start([this](const std::stop_token&) { run(); });
  running_ = static_cast<bool>(task);
  task.detach();
  return running_;
}

void Writer::add(Level level, std::string_view tag, fmt::string_view format, fmt::format_args args) {
  constexpr std::array<std::string_view, 5> kWords = {"TRACE", "DEBUG", "INFO", "WARN", "ERROR"};
  const auto now = times::Instant::from(clock_.wall_now());
  fmt::memory_buffer line;
  const fmt::appender out(line);
  fmt::format_to(out, "[{}.{:03}Z] [{}] [{:<5}] ", text_of(now.seconds), now.nanoseconds / 1'000'000,
                 pthread_self(), kWords[static_cast<std::size_t>(level)]);
  if (!tag.empty()) fmt::format_to(out, "{}: ", tag);
  fmt::vformat_to(out, format, args);
  line.push_back('\n');
  queue({line.data(), line.size()});
}

void Writer::queue(std::string_view line) {
  {
    const std::lock_guard lock(mutex_);
    if (closed_ || count_ == kMostLines) return;
    queued_ += line;
    if (++count_ > 1) return;  // the thread knows already
  }
  changed_.notify_all();
}

bool Writer::finish(std::chrono::milliseconds at_most) {
  close();
  {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, at_most, [this] { return !running_; })) return false;
  }
  thread_.shut_down();
  return true;
}

void Writer::run() {
  std::string lines;
  while (take(lines)) file_.write(lines);
  const std::lock_guard lock(mutex_);
  running_ = false;
  changed_.notify_all();
}

// Waits for lines and takes all there are. False when no more will come.
bool Writer::take(std::string& lines) {
  if (lines.capacity() > kKeptCapacity) lines = std::string();
  lines.clear();
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return closed_ || count_ > 0; });
  std::swap(lines, queued_);
  count_ = 0;
  return !lines.empty();
}

void Writer::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  changed_.notify_all();
}

}  // namespace talvo_sdk::logging
