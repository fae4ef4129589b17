// The pass over a service's stored events. It deletes those that are too old, then posts the others, oldest first:
//
//   what came of it                        the row                                 the pass
//   delivered                              is deleted                              goes on
//   refused for good, or without a body    is deleted                              goes on
//   a rate limit                           waits as long as the server has asked   ends
//   no answer, or a failure for now        is the first of the next pass           ends
//   such an answer for the third time      waits by itself, longer each time       goes on
//   cut off by the stop                    stays as it was                         ends
//
// So a server that can't be reached costs one request for each pass, and an event that it never accepts doesn't hold
// up the others: younger ones overtake those that wait.
//
// An event is posted only while its row can be deleted. On a full disk each start would otherwise post the oldest one
// again.
//
// One thread at a time runs passes. Any thread may do the rest; a running pass keeps its sender and client id.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "telemetry/resiliency/resiliency_storage.h"
#include "telemetry/sender/telemetry_sender.h"
#include "telemetry/service/pass_stop.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::telemetry {

class ResiliencyManager {
 public:
  using Result = Expected<void, ResiliencyError>;

  struct Settings {
    std::string client_id;
    std::chrono::seconds max_event_age = kUsualMaxEventAge;
    std::optional<std::filesystem::path> lock_file =
        {};  // for a store that others may share, see pass_lock.h
  };

  ResiliencyManager(std::unique_ptr<ResiliencyStorage> storage, const tasks::Clock& clock, Settings settings);

  Result initialize();
  // Closes the store.
  void shutdown();

  ResiliencyStorage& storage() { return *storage_; }
  void set_http_client(std::shared_ptr<const TelemetrySender> sender);
  void set_client_id(std::string client_id);

  // One pass. False when another holds the lock and nothing was done. A failed request is no error, a failure of
  // the store is.
  Expected<bool, ResiliencyError> process_pending_events(const PassStop& stop);

 private:
  Result process_stored_events(const TelemetrySender& sender, const std::string& client_id,
                               const PassStop& stop);
  Expected<bool, ResiliencyError> process_event(const TelemetrySender& sender,
                                                const StoredTelemetryEvent& row,
                                                const std::stop_token& cut_off);
  Expected<bool, ResiliencyError> handle_stored_event_failure(StoredTelemetryEvent row,
                                                              const SendFailure& failure);
  bool is_at_fault(const StoredTelemetryEvent& row, const SendFailure& failure);
  times::Instant event_time(const StoredTelemetryEvent& row) const;
  std::string client_id() const;
  std::shared_ptr<const TelemetrySender> sender() const;

  const std::unique_ptr<ResiliencyStorage> storage_;
  const tasks::Clock& clock_;
  const std::chrono::seconds max_event_age_;
  const std::optional<std::filesystem::path> lock_file_;

  // Should its row have stayed, on a full disk say, it isn't posted again with every pass.
  std::string last_delivered_id_;

  // The row that passes end at, and how often the service has answered it with a failure.
  std::string failing_id_;
  std::uint32_t answers_ = 0;

  mutable std::mutex mutex_;  // guards what follows
  std::string client_id_;
  std::shared_ptr<const TelemetrySender> sender_;
};

}  // namespace talvo_sdk::telemetry
