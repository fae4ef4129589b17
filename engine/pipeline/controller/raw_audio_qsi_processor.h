// The audio processor that a host gets for ASR attributes. Its whole life is one call on the microphone
// pipeline of a controller of its own; it gives back transcripts, and no sound.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "metering/raw_usage.h"
#include "pipeline/controller/qsi_controller.h"
#include "talvo/init_params.h"
#include "talvo/processor.h"

namespace talvo {

// `with_redaction`: the host wants the redacted text, and the event's `text` is one.
TextFrame ToTextFrame(const QSITranscriptEvent& event, bool with_redaction);

class RawAudioQsiProcessor final : public IAudioProcessor {
 public:
  // Takes the newest STT and PII files of `params.models_dir`. Throws when one is missing or doesn't load,
  // without a callback, and for a rate that can't be converted. `usage` may be null.
  RawAudioQsiProcessor(const InitParamsBase& params, const ASRAttributes& asr, const AudioAttributes& audio,
                       std::shared_ptr<StreamUsage> usage);
  // Ends the call first. Not inside the processor's own callback.
  ~RawAudioQsiProcessor() override;

  // Always returns an empty frame.
  AudioFrame ProcessFrame(const AudioFrame& frame) override;

  // Delivers the open turns, some of them on this thread; what takes more than 5 s is lost. Later frames are
  // ignored, and so is a second end. Not inside the processor's own callback.
  void EndCall();

  // From any thread, also inside the callback: open turns are lost, no further callback begins, and
  // EndCall() and the destructor wait only for the models' and the callback's running calls.
  void Abandon();

 private:
  void LoadModels(const InitParamsBase& params);
  void OnQsiTranscript(const QSITranscriptEvent& event) const;

  const std::function<void(TextFrame&&)> callback_;
  const bool redaction_;
  const std::uint32_t channels_;
  const std::uint32_t sample_rate_;
  const std::shared_ptr<StreamUsage> usage_;
  bool pii_enabled_ = false;  // settled before the call begins
  std::atomic<bool> abandoned_ = false;

  std::mutex mutex_;  // held while a frame is pushed
  bool closing_ = false;

  QSIController controller_;
};

}  // namespace talvo
