// First what the SDK does with a host's callbacks, then the two objects of each processor.
#include "facade/processors.h"

#include <exception>
#include <functional>
#include <new>
#include <tuple>
#include <utility>

#include "audio/frames/raw_audio_processor.h"
#include "common/uuid.h"
#include "facade/ending.h"
#include "facade/gate.h"
#include "pipeline/controller/raw_audio_qsi_processor.h"

namespace talvo {
namespace {

// Minutes of sound. A longer frame is a negative length that was taken for a large one.
constexpr std::size_t kLongestFrame = 1 << 24;

// Runs a host's function in a callback scope, and no more once its owner has gone. Copies share the function,
// so that it also goes in such a scope: what it holds may be the last pointer to an SDK.
template <typename Event>
std::function<void(Event&&)> AsCallback(std::function<void(Event&&)> function, std::weak_ptr<void> owner) {
  if (!function) return nullptr;
  using Function = std::function<void(Event &&)>;
  const std::shared_ptr<const Function> shared(new Function(std::move(function)), [](const Function* last) {
    const CallbackScope in_callback;
    delete last;
  });
  return [shared, owner = std::move(owner)](Event&& event) {
    const CallbackScope in_callback;
    if (!owner.expired()) (*shared)(std::move(event));
  };
}

std::unique_ptr<IAudioProcessor> MakeProcessor(const InitParamsBase& params,
                                               const AudioProcessorAttributes& attributes,
                                               const std::shared_ptr<StreamUsage>& usage) {
  const auto& [audio, asr, translation] = attributes.host;
  if (!asr) return std::make_unique<RawAudioProcessor>(params, attributes, usage);
  return std::make_unique<RawAudioQsiProcessor>(params, *asr, audio, usage);
}

}  // namespace

class Processors::Closable {
 public:
  Closable(std::unique_ptr<IAudioProcessor> processor, std::size_t channels)
      : channels_(channels),
        transcriber_(dynamic_cast<RawAudioQsiProcessor*>(processor.get())),
        processor_(std::move(processor)) {}

  // It is still open only when there was no thread to close it on. A transcriber would then wait for the very
  // callback that lets go of it, and so it stays.
  ~Closable() {
    if (Transcribes() && CallbackScope::Active()) std::ignore = processor_.release();
  }
  Closable(const Closable&) = delete;
  Closable& operator=(const Closable&) = delete;

  bool IsAtHome() const { return home_.IsThisOne(); }
  bool Transcribes() const { return transcriber_ != nullptr; }

  AudioFrame ProcessFrame(const AudioFrame& frame) {
    if (!IsAtHome()) return {};
    const auto inside = gate_.Enter();
    if (!inside || frame.frame_count > kLongestFrame) return {};
    const std::lock_guard one_at_a_time(frame_mutex_);
    const AudioFrame converted = processor_->ProcessFrame(frame);
    if (!converted.samples) return {};
    if (converted.frame_count > 0) {
      samples_.assign(converted.samples, converted.samples + converted.frame_count * channels_);
    } else {
      // Silence, for hosts that play without looking at the count.
      samples_.assign(frame.frame_count * channels_, 0.0F);
    }
    return {.samples = samples_.data(), .frame_count = converted.frame_count};
  }

  // Has Close() wait for no transcripts, also one that has begun.
  void Abandon() {
    const auto inside = gate_.Enter();
    if (inside && Transcribes()) transcriber_->Abandon();
  }

  // Waits for the processor's threads, and for its last transcripts. When host and SDK close it at once, both
  // wait: each has promised that no callback runs afterwards.
  void Close() {
    std::call_once(closed_, [this] {
      if (Transcribes()) transcriber_->EndCall();  // while Abandon() can still get in
      gate_.Close();
      processor_.reset();
    });
  }

 private:
  const HomeProcess home_;
  const std::size_t channels_;
  RawAudioQsiProcessor* const transcriber_;  // the processor, if it is one
  std::unique_ptr<IAudioProcessor> processor_;
  Gate gate_;  // closes before the processor goes
  std::once_flag closed_;
  std::mutex frame_mutex_;      // a host may push frames from several threads
  std::vector<float> samples_;  // the last frame, which the host may still read when the processor has ended
};

class Processors::Handle final : public IAudioProcessor {
 public:
  Handle(std::shared_ptr<void> owner, std::shared_ptr<Closable> processor)
      : owner_(std::move(owner)), processor_(std::move(processor)) {}

  // Callbacks end at once, except for the last words of a call where these can be waited for. They may still
  // bring frames to this object.
  ~Handle() override {
    if (!processor_->IsAtHome()) {
      new (std::nothrow) std::shared_ptr(std::move(processor_));  // stays, see ending.h
      return;
    }
    if (!processor_->Transcribes() || CallbackScope::Active()) {
      owner_.reset();
      processor_->Abandon();
    }
    EndOutsideCallbacks([processor = processor_] { processor->Close(); });
  }

  AudioFrame ProcessFrame(const AudioFrame& frame) override {
    try {
      return processor_->ProcessFrame(frame);
    } catch (const std::exception&) {  // no memory
      return {};
    }
  }

 private:
  std::shared_ptr<void> owner_;  // of the callbacks
  std::shared_ptr<Closable> processor_;
};

std::unique_ptr<IAudioProcessor> Processors::Create(const InitParamsBase& params,
                                                    AudioProcessorAttributes attributes) {
  const auto owner = std::make_shared<char>();
  const auto guard = [&](auto& callback) { callback = AsCallback(std::move(callback), owner); };
  auto& [audio, asr, translation] = attributes.host;
  guard(audio.audio_pipeline_state_notify);
  if (asr) guard(asr->callback_);
  if (translation) guard(translation->callback);

  const auto usage = usage_.RegisterStream(uuid_v4(), attributes.feature_key, attributes.parent_feature_key);
  std::shared_ptr<Closable> processor;
  try {
    processor = std::make_shared<Closable>(MakeProcessor(params, attributes, usage), audio.channels);
  } catch (...) {
    usage->ended = true;
    throw;
  }
  const std::lock_guard lock(mutex_);
  std::erase_if(living_, [](const auto& other) { return other.expired(); });
  living_.push_back(processor);
  return std::make_unique<Handle>(owner, processor);
}

void Processors::CloseAll() {
  std::vector<std::weak_ptr<Closable>> last;
  {
    const std::lock_guard lock(mutex_);
    last.swap(living_);
  }
  // All of them first, since transcribers take turns at the same models.
  for (const auto& living : last) {
    if (const auto processor = living.lock()) processor->Abandon();
  }
  for (const auto& living : last) {
    if (const auto processor = living.lock()) processor->Close();
  }
}

}  // namespace talvo
