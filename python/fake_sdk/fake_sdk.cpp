// An SDK for the tests of the Python module: tells what it was given, and calls back without pause.
#include <atomic>
#include <chrono>
#include <cstdio>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "talvo/sdk.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;

// Returns each frame as it came, in the one buffer that it has.
class FakeProcessor final : public IAudioProcessor {
 public:
  // The thread is the last member, so the attributes are complete before it first reads them. It
  // is also the first to be destroyed: std::jthread asks it to stop and joins it while the
  // attributes still exist.
  explicit FakeProcessor(ProcessorAttributes attributes)
      : attributes_(std::move(attributes)), thread_([this](const std::stop_token& stop) {
          while (!stop.stop_requested()) CallBack();
        }) {}

  // Overwrites the samples before their memory is given back, so a frame that pointed here instead
  // of having a copy wouldn't keep its right values. The thread is still running at this point,
  // but doesn't touch the samples.
  ~FakeProcessor() override { samples_.assign(samples_.size(), -1); }

  AudioFrame ProcessFrame(const AudioFrame& frame) override {
    // From the second call on this changes nothing, so each frame comes back at the same address
    // and replaces the one before. All channels have to fit: 500 frames of stereo fill the buffer.
    samples_.resize(1000);
    std::copy_n(frame.samples, frame.frame_count * attributes_.audio_attributes.channels, samples_.begin());
    // Leaves time for other threads to come in between the copying and the return; Stream's mutex
    // keeps them out.
    std::this_thread::sleep_for(1ms);
    return {samples_.data(), frame.frame_count};
  }

 private:
  // Runs on thread_ over and over, so callbacks come during ProcessFrame and also while the
  // processor is being destroyed.
  void CallBack() {
    const AudioAttributes& audio = attributes_.audio_attributes;
    if (audio.audio_pipeline_state_notify) {
      // Shows which way of inferencing the attributes asked for.
      audio.audio_pipeline_state_notify(audio.cloud_inferencing ? PipelineState::RUNNING
                                                                : PipelineState::NOT_RUNNING);
    }
    // Both the configuration and its callback may be missing. From "en" to "es" the text is "en to
    // es", which shows that both languages arrived.
    if (const auto& lt = attributes_.lt_config; lt && lt->callback) {
      lt->callback(
          {.type_ = TranscriptType::TRANSCRIPTION,
           .transcript_data_ = {.complete = {{.text = lt->language_in + " to " + lt->language_out}}}});
    }
  }

  // A copy, so the thread reads nothing that the caller can change after the processor is made.
  const ProcessorAttributes attributes_;
  std::vector<float> samples_;
  std::jthread thread_;
};

class FakeSdk final : public ITalvoSdk {
 public:
  explicit FakeSdk(InitParams params) : params_(std::move(params)) {}

  ~FakeSdk() override {
    // With this directory the output shows when the last share of the SDK went, or that it never
    // did.
    if (params_.storage_dir == "tell") std::puts("The SDK ended");
  }

  std::string GetVersion() override {
    // Gives back what the parameters held: the environment's number, a blank and the directory of
    // the models.
    return std::to_string(static_cast<int>(params_.env)) + " " + params_.models_dir;
  }
  SdkResult ActivateApiKey(const std::string& api_key) override {
    // The error type is the same for a good key, and the message repeats the key as it arrived.
    return {
        .success = api_key == "good", .error_type = SdkErrorType::UNAUTHORIZED, .message = "key: " + api_key};
  }
  std::unique_ptr<IAudioProcessor> CreateAudioProcessor(const ProcessorAttributes& attributes) override {
    // This model name stands for an SDK that makes no processor and throws nothing.
    if (attributes.audio_attributes.model_name == "refused") return nullptr;
    return std::make_unique<FakeProcessor>(attributes);
  }

  // From here on the calls do nothing, and their results are empty or default values.
  std::vector<AudioDevice> GetAudioDevices() override { return {}; }
  void Synthesis(const SynthesisParams&) override {}
  void CachedActivateUserAsync() override {}
  ActivationEventData CachedActivateUser() override { return {}; }
  void ActivateUserAsync(const std::string&, const std::string&, bool) override {}
  ActivationEventData ActivateUser(const std::string&, const std::string&, bool) override { return {}; }
  void DeactivateUserAsync() override {}
  DeactivationEventData DeactivateUser() override { return {}; }
  void SubmitFeedbackAsync(bool, const std::string&) override {}
  FeedbackEventData SubmitFeedback(bool, const std::string&) override { return {}; }
  std::map<ModelType, std::string> GetModelVersions() override { return {}; }
  SdkResult StartSpeakerEnrollment(const std::string&, VoicePersonalisationType) override { return {}; }
  void StopSpeakerEnrollment(VoicePersonalisationType) override {}

 private:
  const InitParams params_;
};

}  // namespace

ITalvoSdk::~ITalvoSdk() = default;

std::shared_ptr<ITalvoSdk> CreateTalvoSdk(const InitParams& params) {
  // Fails before there is an SDK, so that callers meet an exception instead of a result.
  if (params.storage_dir == "/dev/null") throw std::runtime_error("no storage");
  return std::make_shared<FakeSdk>(params);
}

}  // namespace talvo
