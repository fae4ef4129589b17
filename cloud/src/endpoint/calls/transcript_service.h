// Publishes what is said in calls to "/api/v1/calls/ID/transcripts" of the transcript service, one request for
// each utterance. They are numbered within their call, and a marker follows the last one.
//
// Without a group nobody is logged in: nothing is published then, and that is a success.
// Any thread may call any operation.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "endpoint/error/endpoint_error.h"
#include "endpoint/events/event_channel.h"
#include "types/calls.h"

namespace talvo_sdk::endpoint {

class TranscriptService {
 public:
  TranscriptService(const ProducerSetup& setup, std::shared_ptr<const TokenSlot> token);

  // Every publication does this too. It also sends what earlier runs have left.
  Result ensure_telemetry_initialized();
  void stop_background_worker(tasks::Clock::Time deadline);
  void restart_background_worker();

  Result publish_transcripts(const std::string& group_id,
                             const types::structs::TranscriptPublishEventData& data);
  // Nothing more follows for this call. Should something all the same, it is numbered from 1 again.
  Result publish_drain_marker(const std::string& call_id, const std::string& group_id, bool synchronous);

 private:
  Expected<std::int32_t, EndpointError> begin_publication(const std::string& call_id);
  std::int32_t next_sequence_id(const std::string& call_id);
  void remove_sequence_state(const std::string& call_id);

  const tasks::Clock& clock_;
  EventChannel channel_;

  std::mutex mutex_;
  std::map<std::string, std::int32_t> last_sequence_ids_;  // by call
};

}  // namespace talvo_sdk::endpoint
