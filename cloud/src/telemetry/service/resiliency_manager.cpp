// One function, process_event, decides what becomes of a row.
#include "telemetry/service/resiliency_manager.h"

#include <algorithm>
#include <utility>

#include "telemetry/resiliency/pass_lock.h"
#include "utils/json/json.h"
#include "utils/log/log.h"

namespace talvo_sdk::telemetry {
namespace {

using Failure = Unexpected<ResiliencyError>;

const logging::Logger pass_log("talvo_sdk::telemetry::resiliency::manager", "Resiliency");
// Used only for the line about an expired event.
const logging::Logger untagged_log("talvo_sdk::telemetry::resiliency::manager");

// After so many answers the fault is taken to be the event's own.
constexpr std::uint32_t kMostAnswers = 3;

constexpr std::uint64_t kFirstWait = 10;  // seconds
constexpr std::uint64_t kLongestWait = 3600;

// Doubles with each further failure.
std::uint64_t wait_after(std::uint32_t failures) {
  // The clamp keeps the subtraction from wrapping below 3 and the shift at 9 or less. 3 failures
  // give 10 s, 4 give 20 s, 11 give 2560 s; 12 would give 5120 s and are cut to 3600 s, as are all
  // higher counts.
  const std::uint32_t doublings = std::clamp(failures, kMostAnswers, kMostAnswers + 9) - kMostAnswers;
  return std::min(kFirstWait << doublings, kLongestWait);
}

// Whether the row has waited by itself, perhaps since an earlier run. Its count tells that: it begins with
// kMostAnswers then, whatever outage came before, and stays below while only a rate limit makes the row wait.
bool is_put_aside(const StoredTelemetryEvent& row) {
  return row.status == EventStatus::RateLimited && row.retry_count >= kMostAnswers;
}

}  // namespace

ResiliencyManager::ResiliencyManager(std::unique_ptr<ResiliencyStorage> storage, const tasks::Clock& clock,
                                     Settings settings)
    : storage_(std::move(storage)),
      clock_(clock),
      max_event_age_(settings.max_event_age),
      lock_file_(std::move(settings.lock_file)),
      client_id_(std::move(settings.client_id)) {}

ResiliencyManager::Result ResiliencyManager::initialize() {
  Result ready = storage_->initialize();
  if (!ready)
    pass_log.error("Failed to initialize storage for client {}: {}", client_id(), ready.error().text());
  return ready;
}

// A failure to close is only logged; the caller doesn't learn of it.
void ResiliencyManager::shutdown() {
  if (const Result closed = storage_->close(); !closed) {
    pass_log.error("Error during storage close for client {}: {}", client_id(), json::debug(closed.error()));
  }
}

// ---- A pass

Expected<bool, ResiliencyError> ResiliencyManager::process_pending_events(const PassStop& stop) {
  // Sender and client ID are taken once for the whole pass. A change made meanwhile applies from
  // the next pass on, and the shared pointer keeps the old sender alive until this one ends.
  const auto sender = this->sender();
  const std::string client_id = this->client_id();
  if (!sender) {
    pass_log.error("Cannot process pending events - HTTP client not configured for client: {}", client_id);
    return Failure({ResiliencyError::ConfigurationError, "HTTP client not configured"});
  }
  std::optional<PassLock> lock;
  // The result false means that another holder of the lock is at work and nothing was done here;
  // it is no error. The lock is held until this function returns, so it covers the deletion and
  // the sending below.
  if (lock_file_ && lock.emplace(*lock_file_).is_held_by_another()) return false;
  return storage_->delete_expired_events(client_id, max_event_age_)
      .and_then([&](std::uint64_t) { return process_stored_events(*sender, client_id, stop); })
      .map([] { return true; });
}

ResiliencyManager::Result ResiliencyManager::process_stored_events(const TelemetrySender& sender,
                                                                   const std::string& client_id,
                                                                   const PassStop& stop) {
  // A stop request, an empty table and a row that ends the pass all count as success. Only a
  // storage error is returned as a failure.
  while (!stop.next_event.stop_requested()) {
    // Each turn asks the storage again. That ends only because process_event goes on solely from
    // rows that it has deleted or made to wait; a row left as it was could be handed out again at
    // once.
    const auto row = storage_->get_next_event_for_processing(client_id);
    if (!row) return Failure(row.error());
    if (!row->has_value()) break;
    const auto goes_on = process_event(sender, **row, stop.this_request);
    if (!goes_on) return Failure(goes_on.error());
    if (!*goes_on) break;
  }
  return {};
}

// Returns whether the pass goes on.
Expected<bool, ResiliencyError> ResiliencyManager::process_event(const TelemetrySender& sender,
                                                                 const StoredTelemetryEvent& row,
                                                                 const std::stop_token& cut_off) {
  const auto delete_and_go_on = [&] { return storage_->delete_event(row.id).map([] { return true; }); };
  // This row was sent earlier, but its deletion failed. It is deleted now without a second send.
  // One ID is enough, since a failed deletion ends the pass before another row is sent.
  if (row.id == last_delivered_id_) return delete_and_go_on();
  // Asked before the send: if the row can't be deleted, the event would go out now and once more
  // in a later pass.
  if (const Result deletable = storage_->try_delete_event(row.id); !deletable)
    return Failure(deletable.error());

  const auto sent =
      sender.send_event_with_tags(row.event, row.tags.value_or(Tags()), event_time(row), cut_off);
  if (sent) {
    // Noted before the deletion, because the deletion may fail, and the next pass must then know
    // that the event was delivered.
    last_delivered_id_ = row.id;
    return delete_and_go_on();
  }
  const SendFailure& failure = sent.error();
  // The row stays untouched and no failure is counted, so a shutdown doesn't use up its attempts.
  if (failure.kind == SendFailure::Cancelled) return false;

  pass_log.warn("failed to send: {}", json::debug(failure.error));
  if (failure.kind == SendFailure::Unsendable) {
    pass_log.debug("Non-HTTP error for event, deleting from storage");
    return delete_and_go_on();
  }
  if (failure.kind == SendFailure::Refused) {
    pass_log.debug("Non-retryable HTTP error for event, deleting from storage");
    return delete_and_go_on();
  }
  auto goes_on = handle_stored_event_failure(row, failure);
  if (goes_on && !*goes_on) {
    pass_log.warn("Stopping event processing due to network/server error to avoid wasting attempts");
  }
  return goes_on;
}

// Returns whether the pass goes on.
Expected<bool, ResiliencyError> ResiliencyManager::handle_stored_event_failure(StoredTelemetryEvent row,
                                                                               const SendFailure& failure) {
  const auto now = times::Instant::from(clock_.wall_now());
  // A rate limit is looked at first, and is_at_fault isn't called then, because it counts an
  // answer each time it gets that far.
  const bool waits_by_itself = !failure.rate_limit_delay && is_at_fault(row, failure);
  if (failure.rate_limit_delay) {
    pass_log.info("Event {} rate limited, retry after {} seconds", row.id, *failure.rate_limit_delay);
    // Marking adds one to the count. Capped at 1, it becomes 2 and stays below kMostAnswers, so a
    // row with 7 failures from an outage isn't taken for one that waits by itself. A row that
    // already does keeps its count.
    if (!is_put_aside(row)) row.retry_count = std::min(row.retry_count, kMostAnswers - 2);
    row.mark_rate_limited(*failure.rate_limit_delay, now);
  } else if (waits_by_itself) {
    // Set to 2, so that marking makes it 3 and the first wait is 10 s, however many failures an
    // outage has added. The next failure makes it 4 and the wait 20 s.
    if (!is_put_aside(row)) row.retry_count = kMostAnswers - 1;
    const std::uint64_t wait = wait_after(row.retry_count + 1);
    pass_log.info("Event {} has failed too often, retry after {} seconds", row.id, wait);
    row.mark_rate_limited(wait, now);
  } else {
    row.status = EventStatus::Pending;
    row.retry_after.reset();
    ++row.retry_count;
  }
  // Only a row that is itself at fault lets the pass go on. A rate limit or an outage would meet
  // the next row as well.
  const auto goes_on = [waits_by_itself] { return waits_by_itself; };
  // Checked after the changes, so a row that is too old is deleted and not stored again. Whether
  // the pass goes on is the same either way.
  if (!row.is_expired(max_event_age_, now)) return storage_->update_event_status(row).map(goes_on);
  untagged_log.info("Event has expired (age: {}s, expiry: {}s), deleting from storage",
                    now.seconds - row.created_at.seconds, max_event_age_.count());
  return storage_->delete_event(row.id).map(goes_on);
}

// Counts answers in a row for one event, in memory only. Three failures of row A give 1, 2, 3 and
// true; if row B fails after two of A, the count starts again at 1 for B and again for A. A row
// that is already put aside doesn't touch the count.
bool ResiliencyManager::is_at_fault(const StoredTelemetryEvent& row, const SendFailure& failure) {
  if (failure.kind != SendFailure::Failed) return false;
  if (is_put_aside(row)) return true;
  if (std::exchange(failing_id_, row.id) != row.id) answers_ = 0;
  return ++answers_ >= kMostAnswers;
}

times::Instant ResiliencyManager::event_time(const StoredTelemetryEvent& row) const {
  const times::Instant time = row.created_at;
  // A time before 1970 can't be used for the event. In the log, -1 s and 500,000,000 ns appear as
  // -500 ms.
  if (time.seconds >= 0) return time;
  pass_log.warn("Invalid event timestamp {}ms, falling back to current time",
                time.seconds * 1000 + time.nanoseconds / 1'000'000);
  return times::Instant::from(clock_.wall_now());
}

// ---- What may change between two passes

void ResiliencyManager::set_http_client(std::shared_ptr<const TelemetrySender> sender) {
  const std::lock_guard lock(mutex_);
  // After the swap the parameter holds the old sender. It is destroyed after the lock is released,
  // so tearing down a sender never happens under mutex_.
  sender_.swap(sender);
}

void ResiliencyManager::set_client_id(std::string client_id) {
  const std::lock_guard lock(mutex_);
  client_id_ = std::move(client_id);
}

std::shared_ptr<const TelemetrySender> ResiliencyManager::sender() const {
  const std::lock_guard lock(mutex_);
  return sender_;
}

// Returns a copy, since a reference would be read after the lock is gone.
std::string ResiliencyManager::client_id() const {
  const std::lock_guard lock(mutex_);
  return client_id_;
}

}  // namespace talvo_sdk::telemetry
