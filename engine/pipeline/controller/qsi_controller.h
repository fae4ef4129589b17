// Speech intelligence, which the vendor's services call QSI, for the two directions of a call: sound goes in;
// redacted transcripts, the beginnings and ends of speech, and the end of the call come out.
//
//   QSIController controller(on_transcript, on_vad, on_drain, on_eoc);
//   controller.Initialize(config);       // loads models: slow, may throw
//   controller.SetQSIContext("call-1");  // a call begins
//   controller.PushAudio(DeviceType::Microphone, samples, 160, 16000, 1);  // on the audio thread
//   controller.SetQSIContext("");        // it ends: its last transcripts come, then on_drain("call-1")
//
// Any thread may call any operation. The callbacks may be empty. They run on threads of the controller, the
// last transcripts also on a thread that waits in WaitForDrain(), Stop() or Deinitialize(). Of the controller
// they may call only PushAudio(), IsInitialized() and Abandon(): the others may be waiting for them.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "common/threads.h"
#include "pipeline/records/qsi_events.h"
#include "pipeline/records/qsi_runtime_config.h"
#include "pipeline/records/qsi_timing.h"
#include "talvo/enums.h"

namespace talvo {

class EocEndOrchestrator;
class PipelineHandle;
class SharedModels;

namespace pipeline {
class EocCallContext;
class PiiContext;
struct EocCandidate;
struct TextFrame;
}  // namespace pipeline

class QSIController {
 public:
  using TranscriptCallback = std::function<void(const QSITranscriptEvent&)>;
  using VadCallback = std::function<void(const QSIVadEvent&)>;
  using DrainCallback = std::function<void(const std::string& call_id)>;
  using EocCallback = std::function<void(const QSIEocEvent&)>;

  // Starts no thread and loads nothing.
  QSIController(TranscriptCallback on_transcript, VadCallback on_vad, DrainCallback on_drain,
                EocCallback on_eoc, const QsiTiming& timing = {});
  // Deinitializes.
  ~QSIController();
  QSIController(const QSIController&) = delete;
  QSIController& operator=(const QSIController&) = delete;

  // ---- Models and pipelines ----

  // Loads the models, builds both pipelines and starts them; with other models than before it deinitializes
  // first. Without the paths of the STT and PII files it only logs an error. Throws nn::Exception when a file
  // doesn't load. Calls may begin and end on other threads meanwhile.
  void Initialize(const QsiRuntimeConfig& config);
  // Stops, and lets go of pipelines and models. A call that is running goes on after the next Initialize().
  void Deinitialize();
  // Never waits.
  bool IsInitialized() const;
  // What the last Initialize() was given.
  QsiRuntimeConfig ActiveConfig() const;
  // Whether transcripts are redacted. They aren't when there was no PII file.
  bool HasPiiContext() const;
  // Whether sound at this rate can be converted for the direction's model.
  bool TakesSampleRate(DeviceType device, std::uint32_t sample_rate) const;

  void Start();
  // Waits for what has been said to be reported, 5 s at most, and stops the pipelines' threads.
  void Stop();
  // Closes the open turns. Until the next call or listen mode, further sound is ignored.
  void Flush();

  // For an owner in a hurry, and final: every wait for transcripts ends at once, open turns are lost, and no
  // further callback begins. Deinitialize() then waits only for loads, models and callbacks that are running.
  void Abandon();

  // ---- Sound ----

  // `frames` times `channels` interleaved samples. They are dropped unless a call or listen mode is active.
  // Neither logs nor, after the first blocks, allocates.
  void PushAudio(DeviceType device, const float* samples, std::size_t frames, std::uint32_t sample_rate,
                 std::uint32_t channels);

  // ---- Calls ----

  // An id begins a call. An empty text ends it: its last transcripts follow and, 5 s later at most,
  // `on_drain`. An end first waits for the `on_drain` of the call before.
  void SetQSIContext(const std::string& context);
  // Between calls: speech is noticed and reported without a call id, but not transcribed.
  void EnterVadListenMode();
  // After the end of a call: whether its last transcript was delivered in time.
  bool WaitForDrain(std::chrono::milliseconds timeout);
  // Forgets the sound and the open turn of one direction, and the call that they belong to.
  void ResetPipeline(DeviceType device);

 private:
  using Handles = std::array<std::unique_ptr<PipelineHandle>, 2>;  // by DeviceType

  // Null for a value that is no direction.
  PipelineHandle* HandleOf(DeviceType device) const;
  bool IsAbandoned() const { return abandon_.stop_requested(); }

  // qsi_controller.cpp
  bool IsWorthInitializing(const QsiRuntimeConfig& config) const;
  QsiRuntimeConfig Activate(QsiRuntimeConfig config);
  void LoadAndStart(const QsiRuntimeConfig& config);
  void CreateContexts(const QsiRuntimeConfig& config, const SharedModels& models);
  void StartPipelines();
  void StopPipelines();
  void FlushPipelines();
  bool PipelinesRun() const;
  void TearDown();
  void ReleaseAll();

  // call_context.cpp
  void BeginCall(const std::string& call_id);
  void EndCall();
  void SetContextTag(const std::string& tag);
  std::string ContextTag() const;
  void Drain(const std::string& call_id, bool pipelines_run);
  void ResetAfterTimeout(const std::string& call_id);
  bool AwaitLastTranscripts(const std::string& call_id, std::chrono::milliseconds timeout);

  // reports.cpp
  void OnTranscript(DeviceType device, const pipeline::TextFrame& frame);
  void OnVadEvent(DeviceType device, bool is_start, const std::string& tag,
                  std::chrono::system_clock::time_point time);
  void OnEocCandidate(const pipeline::EocCandidate& candidate);
  void OnEocConfirmed(const QSIEocEvent& event) const;
  void OnDrained(const std::string& call_id) const;

  const TranscriptCallback on_transcript_;
  const VadCallback on_vad_;
  const DrainCallback on_drain_;
  const EocCallback on_eoc_;
  const QsiTiming timing_;

  std::stop_source abandon_;
  std::atomic<bool> initialized_ = false;
  std::atomic<bool> stt_enabled_ = false;  // in a call or in listen mode
  std::atomic<std::int32_t> utterance_idx_ = 0;

  // The three locks are taken in this order. The first is held through Initialize() and Deinitialize().
  std::mutex lifecycle_mutex_;

  // The second is held by every operation that controls, but not while model files load. The controller's own
  // threads never take it, so they are joined under it; what they use is made before they start and goes
  // after they have ended.
  mutable std::mutex control_mutex_;
  std::shared_ptr<pipeline::PiiContext> pii_context_;
  std::shared_ptr<pipeline::EocCallContext> eoc_context_;
  std::unique_ptr<EocEndOrchestrator> eoc_orchestrator_;
  const Handles pipelines_;
  bool listen_only_ = false;
  std::string draining_call_id_;  // the tag that ended last
  std::optional<Thread> drain_thread_;

  // The third is never held for long.
  mutable std::mutex context_mutex_;
  std::string context_tag_;  // the call's id, kListenOnlyTag, or empty between calls
  QsiRuntimeConfig config_;
};

}  // namespace talvo
