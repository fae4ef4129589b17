// What comes out of a controller's pipelines becomes reports to its owner. All of this runs on the
// controller's threads, or on one that waits for a drain.
#include <utility>

#include "common/log.h"
#include "common/time.h"
#include "pipeline/controller/eoc_end_orchestrator.h"
#include "pipeline/controller/pipeline_handle.h"
#include "pipeline/controller/qsi_controller.h"

namespace talvo {
namespace {

// An exception must end neither the thread nor the turn that it is working on. Its text isn't logged, since
// it may quote a transcript.
template <typename Event>
void Report(const std::function<void(const Event&)>& callback, const Event& event, const char* what) {
  try {
    if (callback) callback(event);
  } catch (...) {
    Log().error("QSIController: The callback for {} threw an exception", what);
  }
}

}  // namespace

void QSIController::OnTranscript(DeviceType device, const pipeline::TextFrame& frame) {
  if (frame.partial_) return;
  Log().debug("QSIController::OnTranscript context_tag:'{}' text:'{} bytes'", frame.tag_, frame.text_.size());
  std::string unredacted = HandleOf(device)->TakeUnredactedText(frame);
  if (!on_transcript_ || frame.text_.empty() || !pipeline::IsCallId(frame.tag_)) return;
  const QSITranscriptEvent event{.call_id = frame.tag_,
                                 .direction = DirectionOf(device),
                                 .text = frame.text_,
                                 .unredacted_text = std::move(unredacted),
                                 .start_time = Time::FormatUtc(frame.start_time_),
                                 .end_time = Time::FormatUtc(frame.EndTime()),
                                 .utterance_idx = utterance_idx_++};
  if (!IsAbandoned()) on_transcript_(event);  // the sink catches what it throws
}

void QSIController::OnVadEvent(DeviceType device, bool is_start, const std::string& tag,
                               std::chrono::system_clock::time_point time) {
  const bool in_call = pipeline::IsCallId(tag);
  if (is_start && pii_context_) pii_context_->NoteSpeechStart();
  // The far end speaks again, so the call wasn't over.
  if (is_start && in_call && device == DeviceType::Speaker && eoc_orchestrator_)
    eoc_orchestrator_->CancelPending(tag, "inbound_vad_start");

  const QSIVadEvent event{.call_id = in_call ? tag : "",
                          .direction = DirectionOf(device),
                          .event = is_start ? "start" : "end",
                          .time = Time::FormatUtc(time)};
  Log().debug("QSIController::OnVadEvent direction:{} event:{} context_tag:{}", event.direction, event.event,
              tag);
  if (!tag.empty() && !IsAbandoned()) Report(on_vad_, event, "voice activity");
}

void QSIController::OnEocCandidate(const pipeline::EocCandidate& candidate) {
  Log().info("QSIController::OnEocCandidate call_id:'{}' kind={} rule='{}' cancel={}", candidate.call_id,
             static_cast<int>(candidate.kind), candidate.rule, candidate.cancel);
  // The last words of a call come after its end, and must not propose another.
  const std::lock_guard lock(context_mutex_);
  if (candidate.call_id != context_tag_) return;
  if (candidate.cancel) {
    eoc_orchestrator_->CancelPending(candidate.call_id, candidate.rule);
  } else {
    eoc_orchestrator_->OnCandidate({.call_id = candidate.call_id, .kind = candidate.kind});
  }
}

void QSIController::OnEocConfirmed(const QSIEocEvent& event) const {
  if (!IsAbandoned()) Report(on_eoc_, event, "the end of a call");
}

void QSIController::OnDrained(const std::string& call_id) const {
  if (!IsAbandoned()) Report(on_drain_, call_id, "a drain");
}

}  // namespace talvo
