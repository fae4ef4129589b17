// Speech intelligence for the two directions of a call: sound goes in; redacted transcripts, the beginnings
// and ends of speech, and the end of the call come out.
//
//   QSIController controller(on_transcript, on_vad, on_drain, on_eoc);
//   controller.Initialize(config);                                    // loads models: slow, may throw
//   controller.SetQSIContext("call-1");                               // a call begins
//   controller.PushAudio(DeviceType::Microphone, samples, 160, 16000, 1);  // on the audio thread
//   controller.SetQSIContext("");                 // it ends: its last transcripts come, then on_drain("call-1")
//
// Any thread may call any operation. The callbacks may be empty. They run on threads of the controller, the
// last transcripts also on a thread that waits in WaitForDrain(), Stop() or Deinitialize(). Of the controller
// they may call only PushAudio(), IsInitialized() and Abandon(): the others may be waiting for them.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>

#include "pipeline/records/qsi_events.h"
#include "pipeline/records/qsi_runtime_config.h"
#include "talvo/enums.h"

namespace talvo {

class QSIController {
 public:
  using TranscriptCallback = std::function<void(const QSITranscriptEvent&)>;
  using VadCallback = std::function<void(const QSIVadEvent&)>;
  using DrainCallback = std::function<void(const std::string& call_id)>;
  using EocCallback = std::function<void(const QSIEocEvent&)>;

  // Starts no thread and loads nothing.
  QSIController(TranscriptCallback on_transcript, VadCallback on_vad, DrainCallback on_drain,
                EocCallback on_eoc);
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

  // An id begins a call. An empty text ends it: its last transcripts follow and, 5 s later at most, `on_drain`.
  // An end first waits for the `on_drain` of the call before.
  void SetQSIContext(const std::string& context);
  // Between calls: speech is noticed and reported without a call id, but not transcribed.
  void EnterVadListenMode();
  // After the end of a call: whether its last transcript was delivered in time.
  bool WaitForDrain(std::chrono::milliseconds timeout);
  // Forgets the sound and the open turn of one direction, and the call that they belong to.
  void ResetPipeline(DeviceType device);
};

}  // namespace talvo
