// An audio processor in the hands of a C host, which may let go of it while another thread converts a frame,
// and inside its own callback.
#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "facade/ending.h"
#include "facade/gate.h"
#include "facade/sdk_impl.h"

namespace talvo::c_api {

class Processor {
 public:
  // Null when the SDK refuses.
  static std::shared_ptr<Processor> Create(SdkImpl& sdk, ProcessorAttributes attributes,
                                           ProcessorRefusal& refusal) {
    std::shared_ptr<Processor> processor(new Processor(attributes.asr_attributes.has_value()), End);
    processor->Tie(attributes.audio_attributes.audio_pipeline_state_notify);
    if (attributes.asr_attributes) processor->Tie(attributes.asr_attributes->callback_);
    if (attributes.lt_config) processor->Tie(attributes.lt_config->callback);
    processor->processor_ = sdk.CreateAudioProcessor(attributes, refusal);
    return processor->processor_ ? processor : nullptr;
  }

  // The processor doesn't end as long as the result lives.
  auto Enter() { return gate_.Enter(); }

  AudioFrame ProcessFrame(const AudioFrame& frame) { return processor_->ProcessFrame(frame); }

 private:
  explicit Processor(bool transcribes) : transcribes_(transcribes) {}

  static void End(Processor* processor) {
    if (!processor->home_.IsThisOne()) return;
    // Outside callbacks, the last words of a call are delivered while the processor is deleted.
    if (!processor->transcribes_ || CallbackScope::Active()) processor->callbacks_.reset();
    EndOutsideCallbacks([processor] {
      processor->gate_.Close();
      delete processor;
    });
  }

  // Has the callback come no more once the host has let go.
  template <typename Event>
  void Tie(std::function<void(Event&&)>& callback) {
    if (!callback) return;
    callback = [callback, alive = std::weak_ptr(callbacks_)](Event&& event) {
      if (!alive.expired()) callback(std::move(event));
    };
  }

  const HomeProcess home_;
  const bool transcribes_;
  Gate gate_;
  std::shared_ptr<void> callbacks_ = std::make_shared<char>();
  std::unique_ptr<IAudioProcessor> processor_;  // goes before callbacks_
};

}  // namespace talvo::c_api
