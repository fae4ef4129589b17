// A host that does everything wrong, on many threads and in its callbacks at once. It must get its errors and
// reach its end; the sanitizers tell the rest.
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <future>
#include <mutex>
#include <random>

#include "host.h"
#include "support/event.h"

namespace talvo {
namespace {

constexpr int kThreads = 4;
constexpr int kCallsPerThread = 150;

// Makes one thread's choices, and things that make no sense. Each is different, also when the test is
// repeated.
class Chance {
 public:
  Chance() : random_(++seed_) {}

  template <typename T>
  T OneOf(std::initializer_list<T> values) {
    return values.begin()[random_() % values.size()];
  }
  bool Coin() { return OneOf({true, false}); }
  std::string Text() {
    return OneOf<std::string>(
        {"", "G1", "nc", "::/%zz?\n", "\xff\xfe{}", std::string("\0\0", 2), std::string(9999, '{')});
  }

 private:
  static inline std::atomic<unsigned> seed_ = 0;
  std::minstd_rand random_;
};

// Its callbacks keep it alive, as a host must that lets go of the SDK inside one.
class WildHost : public std::enable_shared_from_this<WildHost> {
 public:
  explicit WildHost(support::Event& ended) : ended_(ended) {}
  ~WildHost() { ended_.set(); }

  void Run() {
    std::vector<std::future<void>> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.push_back(std::async(std::launch::async, [this] {
        Chance chance;
        for (int i = 0; i < kCallsPerThread; ++i) CallSomething(chance);
      }));
    }
    threads.clear();  // joins them
    processor_.Set(nullptr);
    sdk_.Set(nullptr);
  }

 private:
  // The SDK and the processor that all threads fight for.
  template <typename T>
  struct Shared {
    std::mutex mutex;
    std::shared_ptr<T> pointer;

    std::shared_ptr<T> Get() {
      const std::lock_guard lock(mutex);
      return pointer;
    }
    void Set(std::shared_ptr<T> next) {
      const std::lock_guard lock(mutex);
      pointer.swap(next);
    }
  };

  void CallSomething(Chance& chance) {
    const std::shared_ptr<ITalvoAppSdk> sdk = sdk_.Get();
    if (!sdk) return CreateSdk();
    using Call = std::function<void()>;
    chance.OneOf<Call>({
        [&] { sdk_.Set(nullptr); },
        [&] { processor_.Set(nullptr); },
        [&] { processor_.Set(sdk->CreateAudioProcessor(Attributes(chance))); },
        [&] { Convert(chance); },
        [&] { sdk->ActivateApiKey(chance.Text()); },
        [&] { sdk->ActivateUser(chance.Text(), chance.Text(), chance.Coin()); },
        [&] { sdk->ActivateUserAsync(chance.Text(), chance.Text(), chance.Coin()); },
        [&] { sdk->CachedActivateUser(); },
        [&] { sdk->AutoActivateUserAsync(chance.Coin()); },
        [&] { sdk->VerifyEmailPasscodeAsync(chance.Text(), chance.Coin()); },
        [&] {
          sdk->OAuth2Authenticate({static_cast<AuthenticationMechanism>(-1), chance.Text()});
        },
        [&] { sdk->DeactivateUser(); },
        [&] { sdk->DeactivateUserAsync(); },
        [&] { sdk->SubmitFeedback(chance.Coin(), chance.Text()); },
        [&] { sdk->SendTelemetryEvent(255, chance.Text()); },
        [&] { sdk->GetProxyForURL(chance.Text()); },
        [&] { sdk->UpdatePreference({.key = chance.Text(), .value = chance.Text()}); },
        [&] { sdk->SubmitOnboardingFormAsync({.first_name = chance.Text()}); },
        [&] { sdk->GetCallListAsync(static_cast<std::uint32_t>(-1)); },
        [&] { sdk->UpdateCallInsightsAsync(chance.Text(), {chance.Text()}); },
    })();
  }

  void CreateSdk() {
    const auto call = [self = shared_from_this()](const auto&...) {
      Chance chance;
      self->CallSomething(chance);
    };
    AppInitParams params = host_.params;
    params.events.activation_notify = call;
    params.events.deactivation_notify = call;
    params.events.feedback_notify = call;
    params.events.call_list_notify = call;
    params.events.onboarding_notify = call;
    try {
      sdk_.Set(CreateTalvoAppSdk(params));
    } catch (const std::runtime_error&) {  // inside a callback
    }
  }

  ProcessorAttributes Attributes(Chance& chance) {
    ProcessorAttributes attributes;
    AudioAttributes& audio = attributes.audio_attributes;
    audio.sampling_rate = chance.OneOf({0U, 1U, 16000U, 44100U, 4294967295U});
    audio.channels = chance.OneOf<std::uint16_t>({0, 1, 2, 65535});
    audio.model_name = chance.OneOf<std::string>({"nc", "nc", chance.Text()});
    audio.cloud_inferencing = chance.Coin();
    audio.audio_pipeline_state_notify = [self = shared_from_this()](PipelineState) {
      self->processor_.Set(nullptr);
    };
    return attributes;
  }

  void Convert(Chance& chance) {
    const std::vector<float> samples(2000, 0.1F);
    const std::shared_ptr<IAudioProcessor> processor = processor_.Get();
    if (!processor) return;
    processor->ProcessFrame(
        {chance.OneOf<const float*>({samples.data(), nullptr}), chance.OneOf<std::size_t>({0, 1, 1000})});
    processor->ProcessFrame({samples.data(), static_cast<std::size_t>(-1)});
  }

  support::Event& ended_;
  Host host_;
  Shared<IAudioProcessor> processor_;
  Shared<ITalvoAppSdk> sdk_;
};

TEST(Misuse, HasAnEnd) {
  support::Event ended;
  std::make_shared<WildHost>(ended)->Run();
  EXPECT_TRUE(ended.wait());
}

}  // namespace
}  // namespace talvo
