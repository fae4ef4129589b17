// Utterances are stored as events like any other. Each gets its call's address when it is posted.
#include "endpoint/calls/transcript_service.h"

#include <limits>
#include <utility>
#include <variant>
#include <vector>

#include <fmt/format.h>

#include "telemetry/events/transcript.h"
#include "utils/json/json.h"
#include "utils/log/log.h"
#include "utils/text/url_encoding.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

using services::Service;
using telemetry::TranscriptPublishEvent;
using telemetry::TranscriptState;
using telemetry::Utterance;

const logging::Logger transcript_log("talvo_sdk::endpoint", "TranscriptService");

struct TranscriptPublishRequestBody {
  std::string group_id;
  TranscriptState transcript_state;
  std::vector<Utterance> utterances;

  void fields(json::Fields& f) {
    f.required("groupId", group_id);
    f.required("transcriptState", transcript_state);
    f.required("utterances", utterances);
  }
};

telemetry::RequestOverride create_transcript_request_override(std::string origin) {
  return [origin =
              std::move(origin)](const telemetry::TelemetryEvent& event) -> telemetry::OverriddenRequest {
    const auto* const publication = std::get_if<TranscriptPublishEvent>(&event.content);
    if (!publication) {
      transcript_log.error("Expected TranscriptPublish event, got {}", json::debug(event));
      return {};
    }
    const std::optional<std::string> call = text::encode_path_segment(publication->call_id);
    if (!call) return {};  // no such event is stored
    const TranscriptPublishRequestBody body{publication->group_id, publication->transcript_state,
                                            publication->utterances};
    return {.url = fmt::format("{}/api/v1/calls/{}/transcripts", origin, *call), .body = json::write(body)};
  };
}

void log_skipped(std::string_view what, const std::string& call_id) {
  transcript_log.warn(
      "Skipping transcript {} for call_id={}: group_id is empty (likely deactivated/not yet logged in)", what,
      call_id);
}

}  // namespace

TranscriptService::TranscriptService(const ProducerSetup& setup, std::shared_ptr<const TokenSlot> token)
    : clock_(setup.runtime.clock()),
      channel_(setup, std::move(token),
               {.service = Service::Transcripts,
                .path = "/",
                .table_name = "transcript_events",
                .client_name = "transcript_service",
                .request_override = create_transcript_request_override(
                    setup.delivery.services().address(Service::Transcripts, setup.environment))}) {}

// ---- The telemetry service

Result TranscriptService::ensure_telemetry_initialized() {
  if (channel_.is_initialized()) return {};
  transcript_log.info("Lazy initializing transcript telemetry service");
  if (const auto ready = channel_.ensure_initialized(); !ready) {
    std::string text = "Failed to initialize transcript telemetry: " + json::debug(ready.error());
    transcript_log.text(logging::Level::Error, text);
    return fail({EndpointError::TelemetryError, std::move(text)});
  }
  transcript_log.info("Transcript telemetry service initialized");
  return {};
}

void TranscriptService::stop_background_worker(tasks::Clock::Time deadline) {
  if (!channel_.is_initialized()) return;
  transcript_log.info("Stopping transcript telemetry background worker");
  channel_.stop_background_worker(deadline);
}

void TranscriptService::restart_background_worker() {
  if (!channel_.is_initialized()) return;
  transcript_log.info("Restarting transcript telemetry background worker");
  channel_.restart_background_worker();
}

// ---- Publishing

Result TranscriptService::publish_transcripts(const std::string& group_id,
                                              const types::structs::TranscriptPublishEventData& data) {
  if (group_id.empty()) {
    log_skipped("publish", data.call_id);
    return {};
  }
  const auto sequence_id = begin_publication(data.call_id);
  if (!sequence_id) return fail(sequence_id.error());
  transcript_log.info("Publishing transcripts: call_id={}, sequence_id={}", data.call_id, *sequence_id);

  const Utterance utterance{data.speaker, data.text, data.start_time, data.end_time, *sequence_id};
  const auto sent = channel_.send(
      TranscriptPublishEvent{data.call_id, group_id, TranscriptState::InProgress, {utterance}}, false);
  if (sent) return {};
  return fail({EndpointError::TelemetryError, "Failed to publish transcripts: " + json::debug(sent.error())});
}

Result TranscriptService::publish_drain_marker(const std::string& call_id, const std::string& group_id,
                                               bool synchronous) {
  if (group_id.empty()) {
    log_skipped("drain marker", call_id);
    return {};
  }
  const auto sequence_id = begin_publication(call_id);
  if (!sequence_id) return fail(sequence_id.error());
  transcript_log.info("Publishing transcript drain marker: call_id={}, sequence_id={}, synchronous={}",
                      call_id, *sequence_id, synchronous);

  const std::string now = time_utils::current_utc_iso8601_millis(clock_);
  const Utterance marker{.start_time = now, .end_time = now, .sequence_id = *sequence_id};
  const auto sent = channel_.send(
      TranscriptPublishEvent{call_id, group_id, TranscriptState::Completed, {marker}}, synchronous);
  if (!sent) {
    return fail({EndpointError::TelemetryError,
                 "Failed to publish transcript drain marker: " + json::debug(sent.error())});
  }
  remove_sequence_state(call_id);
  return {};
}

// Gives the publication's number. One that can't go out uses none up.
Expected<std::int32_t, EndpointError> TranscriptService::begin_publication(const std::string& call_id) {
  if (!text::encode_path_segment(call_id)) {
    return fail(
        {EndpointError::SerializationError, fmt::format("Call id '{}' can't stand in a URL", call_id)});
  }
  if (const Result ready = ensure_telemetry_initialized(); !ready) return fail(ready.error());
  return next_sequence_id(call_id);
}

std::int32_t TranscriptService::next_sequence_id(const std::string& call_id) {
  const std::lock_guard lock(mutex_);
  std::int32_t& id = last_sequence_ids_[call_id];
  if (id < std::numeric_limits<std::int32_t>::max()) ++id;
  return id;
}

void TranscriptService::remove_sequence_state(const std::string& call_id) {
  const std::lock_guard lock(mutex_);
  last_sequence_ids_.erase(call_id);
}

}  // namespace talvo_sdk::endpoint
