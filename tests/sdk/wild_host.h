// A host that does everything wrong: calls every operation in any order, with garbage, on many threads and in
// its callbacks at once, and lets go of the SDK and of its processors whenever it likes. It speaks in
// keypad tones, for the models of keypad.py.
//
//   support::Event ended;
//   std::make_shared<WildHost>(params, ended)->Run(4, [&] { return calls++ < 600; });
//   EXPECT_TRUE(ended.wait());  // nothing keeps the host alive any more
#pragma once

#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <future>
#include <limits>
#include <memory>
#include <mutex>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "models/keypad.h"
#include "support/event.h"
#include "talvo/sdk.h"

namespace talvo {

// Makes one thread's choices, and things that make no sense. Each is different, also when a test is repeated.
class Chance {
 public:
  // The atomic increment gives each object its own number, even when threads construct them at
  // once: the first in a process starts from 1. Storing n in `seed` beforehand makes the next one
  // start from n + 1.
  Chance() : random_(++seed) {}

  template <typename T>
  T OneOf(std::initializer_list<T> values) {
    // The list must not be empty, since the remainder by its size would divide by zero. A value
    // listed twice has twice the odds. All values are built before one is taken, so a Text() in
    // the list draws a number even when it isn't chosen.
    return values.begin()[random_() % values.size()];
  }
  bool Coin() { return OneOf({true, false}); }
  bool Rarely() { return random_() % 100 == 0; }
  std::string Text() {
    // The pair of zero bytes needs its length, or the string would end before the first one and be
    // empty. The bytes ff and fe can't occur in UTF-8.
    return OneOf<std::string>(
        {"", "G1", "OLD", "nc", "::/%zz?\n", "\xff\xfe{}", std::string("\0\0", 2), std::string(9999, '{')});
  }
  template <typename Enum>
  Enum Any() {
    // The number is converted to the enum's underlying type: for an unsigned one of eight bits, -1
    // becomes 255 and 1 << 30 becomes 0.
    return static_cast<Enum>(OneOf({-1, 0, 1, 2, 3, 4, 5, 6, 7, 1 << 30}));
  }

  static inline std::atomic<unsigned> seed = 0;  // of the last one

 private:
  // Has no lock, so a Chance stays with one thread: each thread of Run and each callback makes its
  // own.
  std::minstd_rand random_;
};

// Its callbacks keep it alive, as a host must that lets go of the SDK inside one.
class WildHost : public std::enable_shared_from_this<WildHost> {
 public:
  // Makes one call of the SDK. The name is the operation's.
  using Caller = std::function<void(const char* name, const std::function<void()>& operation)>;

  // The event must outlive the host, which can end after Run has returned. The caller is entered
  // by several threads at once, and has to run the operation it is given, or nothing is created or
  // dropped.
  WildHost(
      AppInitParams params, support::Event& ended,
      Caller caller = [](const char*, const auto& operation) { operation(); })
      : ended_(ended), params_(std::move(params)), caller_(std::move(caller)) {}
  // Runs on whichever thread lets go of the last pointer, which may be one that has just finished
  // a callback.
  ~WildHost() { ended_.set(); }

  // Calls as long as `go_on` says so, which all threads ask.
  void Run(int threads, const std::function<bool()>& go_on) {
    std::vector<std::future<void>> running;
    for (int thread = 0; thread < threads; ++thread) {
      // The async policy is needed: a deferred task would never start, since nobody asks these
      // futures for a result. Their destructors wait for the threads, so the references to `go_on`
      // and to the host stay valid.
      running.push_back(std::async(std::launch::async, [&] {
        Chance chance;
        while (go_on()) CallSomething(chance);
      }));
    }
    running.clear();  // joins them
    // From here on only callbacks still make calls. They don't ask `go_on`, so each holder is
    // closed for good rather than just emptied.
    caller_("drop a processor", [&] { converter_.Close(); });
    caller_("drop a processor", [&] { transcriber_.Close(); });
    caller_("drop the SDK", [&] { sdk_.Close(); });
  }

 private:
  // The SDK and the processors that all threads fight for.
  template <typename T>
  struct Shared {
    // Guards `pointer` alone. `closed` is atomic because Close writes it without the lock.
    std::mutex mutex;
    std::shared_ptr<T> pointer;
    std::atomic<bool> closed = false;

    // Gives a pointer of the caller's own, so the object outlives the call made on it even if
    // another thread replaces it meanwhile.
    std::shared_ptr<T> Get() {
      const std::lock_guard lock(mutex);
      return pointer;
    }
    // The old object leaves in `next`, which is destroyed after the lock is released. Its
    // destructor may wait for a callback that calls Get or Set here, and under the lock that would
    // be a deadlock.
    void Set(std::shared_ptr<T> next) {
      const std::lock_guard lock(mutex);
      // Null gets through even after closing, or Close couldn't empty the holder. Anything else
      // that comes too late is dropped on return.
      if (!closed || !next) pointer.swap(next);
    }
    // The last callbacks go on calling, and what they made would keep the host alive.
    void Close() {
      // The flag comes first. A Set that still saw it false is undone by the Set below, and a
      // later one is turned away. In the other order a new pointer could slip in between and stay.
      closed = true;
      Set(nullptr);
    }
  };

  // `run` refers to the Chance and the SDK of CallSomething, so it must not be kept beyond that
  // call. `name` is not owned and has to be a literal.
  struct Operation {
    const char* name;
    std::function<void()> run;
  };

  // For any callback. The name tells the caller that there was one.
  auto Callback(const char* name) {
    // Takes arguments of any number and type, so one lambda suits events of different signatures.
    // Every copy owns the host, so the host can only end once the SDK and the processors have
    // given up theirs.
    return [self = shared_from_this(), name](const auto&...) {
      self->caller_(name, [] {});
      Chance chance;
      self->CallSomething(chance);
    };
  }

  void CallSomething(Chance& chance) {
    // Held for the whole call, so the operation has a living SDK even when it, or another thread,
    // empties `sdk_`.
    std::shared_ptr<ITalvoAppSdk> sdk = sdk_.Get();
    // Several threads may get here together. The last one to store its SDK wins, and the others'
    // are dropped.
    if (!sdk) return caller_("CreateTalvoAppSdk", [&] { CreateSdk(); });
    Operation operation = Choose(chance, *sdk);
    caller_(operation.name, operation.run);
    // Empties the function while the SDK it refers to still exists.
    operation = {};
    // Reported as a call of its own, because the SDK's end happens here rather than in the
    // operation: after "drop the SDK" this pointer may be the last one.
    caller_("~ITalvoAppSdk", [&] { sdk.reset(); });  // when it was the last pointer
  }

  Operation Choose(Chance& chance, ITalvoAppSdk& sdk) {
    // One call in a hundred drops the SDK, and the four groups share the rest evenly. The lambdas
    // refer to objects of CallSomething, so they can run after this method has returned.
    if (chance.Rarely()) return {"drop the SDK", [&] { sdk_.Set(nullptr); }};
    switch (chance.OneOf({0, 1, 2, 3})) {
      case 0:
        return ChooseSound(chance, sdk);
      case 1:
        return ChooseLogin(chance, sdk);
      case 2:
        return ChooseEngine(chance, sdk);
      default:
        return ChooseOther(chance, sdk);
    }
  }

  Operation ChooseSound(Chance& chance, ITalvoAppSdk& sdk) {
    // The arguments are drawn when the chosen operation runs, not while the list is built.
    // ProcessFrame has three of the nine entries, one of them with tones instead of garbage.
    return chance.OneOf<Operation>({
        {"drop a processor", [&] { Either(chance).Set(nullptr); }},
        {"CreateAudioProcessor", [&] { converter_.Set(sdk.CreateAudioProcessor(Attributes(chance))); }},
        {"CreateAudioProcessor", [&] { transcriber_.Set(sdk.CreateAudioProcessor(AsrAttributes(chance))); }},
        {"ProcessFrame", [&] { PushGarbage(chance); }},
        {"ProcessFrame", [&] { PushGarbage(chance); }},
        {"ProcessFrame", [&] { PressKeys(chance, transcriber_.Get()); }},
        {"take a call", [&] { TakeACall(chance, sdk); }},
        {"Synthesis",
         [&] {
           sdk.Synthesis(
               {.enable = chance.Coin(), .model = chance.Any<ModelType>(), .device = chance.Text()});
         }},
        {"SetLtDisplayTranslationLatency", [&] { sdk.SetLtDisplayTranslationLatency(chance.Coin()); }},
    });
  }

  Operation ChooseEngine(Chance& chance, ITalvoAppSdk& sdk) {
    return chance.OneOf<Operation>({
        {"GetAudioDevices", [&] { sdk.GetAudioDevices(); }},
        {"GetModelVersions", [&] { sdk.GetModelVersions(); }},
        {"StartSpeakerEnrollment",
         [&] { sdk.StartSpeakerEnrollment(chance.Text(), chance.Any<VoicePersonalisationType>()); }},
        {"StopSpeakerEnrollment", [&] { sdk.StopSpeakerEnrollment(chance.Any<VoicePersonalisationType>()); }},
        {"IsRemoteInference", [&] { sdk.IsRemoteInference(); }},
        {"StopCallAsync", [&] { sdk.StopCallAsync(); }},
        {"SetDebugOptions",
         [&] {
           // "audio_dumps" gets a meaningful value two times in three. The last option has garbage
           // for its name as well.
           sdk.SetDebugOptions({{"audio_dumps", chance.OneOf<std::string>({"start", "stop", chance.Text()})},
                                {"model_config_override", chance.Text()},
                                {chance.Text(), chance.Text()}});
         }},
    });
  }

  Operation ChooseLogin(Chance& chance, ITalvoAppSdk& sdk) {
    // Text never gives "key", so the login with that key is left to TakeACall.
    return chance.OneOf<Operation>({
        {"ActivateApiKey", [&] { sdk.ActivateApiKey(chance.Text()); }},
        {"ActivateUser", [&] { sdk.ActivateUser(chance.Text(), chance.Text(), chance.Coin()); }},
        {"ActivateUserAsync", [&] { sdk.ActivateUserAsync(chance.Text(), chance.Text(), chance.Coin()); }},
        {"CachedActivateUser", [&] { sdk.CachedActivateUser(); }},
        {"CachedActivateUserAsync", [&] { sdk.CachedActivateUserAsync(); }},
        {"AutoActivateUser", [&] { sdk.AutoActivateUser(chance.Coin()); }},
        {"AutoActivateUserAsync", [&] { sdk.AutoActivateUserAsync(chance.Coin()); }},
        {"InstallerIdVerifyAsync", [&] { sdk.InstallerIdVerifyAsync(chance.Text()); }},
        {"SendEmailPasscodeAsync", [&] { sdk.SendEmailPasscodeAsync(chance.Text()); }},
        {"VerifyEmailPasscodeAsync", [&] { sdk.VerifyEmailPasscodeAsync(chance.Text(), chance.Coin()); }},
        {"OAuth2Authenticate",
         [&] {
           sdk.OAuth2Authenticate({chance.Any<AuthenticationMechanism>(), chance.Text(), chance.Text(),
                                   chance.Text(), chance.Text()});
         }},
        {"DeactivateUser", [&] { sdk.DeactivateUser(); }},
        {"DeactivateUserAsync", [&] { sdk.DeactivateUserAsync(); }},
    });
  }

  Operation ChooseOther(Chance& chance, ITalvoAppSdk& sdk) {
    return chance.OneOf<Operation>({
        {"SubmitFeedback", [&] { sdk.SubmitFeedback(chance.Coin(), chance.Text()); }},
        {"SubmitFeedbackAsync", [&] { sdk.SubmitFeedbackAsync(chance.Coin(), chance.Text()); }},
        {"SendTelemetryEvent", [&] { SendEvent(chance, sdk); }},
        {"SendTelemetryEvent", [&] { SendEvent(chance, sdk); }},
        {"GetProxyForURL", [&] { sdk.GetProxyForURL(chance.Text()); }},
        {"UpdatePreference", [&] { sdk.UpdatePreference(Preference(chance)); }},
        {"SubmitOnboardingFormAsync",
         [&] { sdk.SubmitOnboardingFormAsync({.first_name = chance.Text(), .industry = {chance.Text()}}); }},
        {"GetVersion", [&] { sdk.GetVersion(); }},
        {"GetPortalVersion", [&] { sdk.GetPortalVersion(); }},
        {"GetCallListAsync",
         [&] {
           sdk.GetCallListAsync(chance.OneOf({0U, 20U, 4294967295U}));
         }},
        {"GetCallInsightsAsync", [&] { sdk.GetCallInsightsAsync(chance.Text()); }},
        {"UpdateCallInsightsAsync",
         [&] {
           sdk.UpdateCallInsightsAsync(chance.Text(), {chance.Text(), {{chance.Text(), chance.Text(), {}}}});
         }},
    });
  }

  void CreateSdk() {
    const auto call = Callback("(an event of the SDK)");
    // The callbacks go into a copy. In `params_` they would make the host own itself, and it would
    // never end.
    AppInitParams params = params_;
    params.events.activation_notify = call;
    params.events.deactivation_notify = call;
    params.events.heartbeat_notify = call;
    params.events.health_check_notify = call;
    params.events.auto_update_notify = call;
    params.events.installer_id_verify_notify = call;
    params.events.send_passcode_notify = call;
    params.events.feedback_notify = call;
    params.events.onboarding_notify = call;
    params.events.model_ready_notify = Callback("(a report of models)");
    params.events.qsi_models_readiness_notify = Callback("(speech intelligence)");
    params.events.call_track_notify = call;
    params.events.voice_personalisation_notify = call;
    params.events.call_list_notify = call;
    params.events.call_insights_notify = call;
    params.events.call_insights_update_notify = call;
    try {
      // When this throws, `sdk_` stays as it was, and a later call that finds it empty tries
      // again.
      sdk_.Set(CreateTalvoAppSdk(params));
    } catch (const std::runtime_error&) {  // inside a callback
    }
  }

  // Any type goes with any text, and so now and then with its own.
  static void SendEvent(Chance& chance, ITalvoAppSdk& sdk) {
    // Type 7 has three of the 18 entries and each text is one of four, so a given text comes with
    // type 7 once in 24 events. The times include one that can't be parsed and one long before
    // 1970.
    sdk.SendTelemetryEvent(
        chance.OneOf<std::uint8_t>({0, 1, 5, 6, 7, 7, 7, 8, 9, 10, 11, 12, 12, 13, 14, 15, 16, 255}),
        chance.OneOf<std::string>({
            chance.Text(),
            R"({"data":{"callId":"c1","startTime":"2025-01-01T10:00:00Z","name":"","properties":{}}})",
            R"({"data":{"callId":"c1","startTime":"never","endTime":"0001-01-01T00:00:00Z"}})",
            R"({"states":{"micEngagedStatus":true,"atEnabledStatus":{"state":true,"modelInUse":"m"}}})",
        }));
  }

  static PreferenceUpdate Preference(Chance& chance) {
    using Value = decltype(PreferenceUpdate::value);
    // The value's type is drawn apart from the key, so "lastActiveTab" may come with a bool, a
    // number, a text or a whole struct.
    return {
        .key = chance.OneOf<std::string>({"lastActiveTab", "isNcSynthEnabled", chance.Text()}),
        .value = chance.OneOf<Value>({chance.Coin(), -1, chance.Text(),
                                      SpeakerEnrollmentConfig{chance.Text(), chance.Text(), chance.Text()}}),
        .reason = chance.Text(),
        .updated_by = chance.Text()};
  }

  ProcessorAttributes Attributes(Chance& chance) {
    ProcessorAttributes attributes;
    AudioAttributes& audio = attributes.audio_attributes;
    audio.sampling_rate = chance.OneOf({0U, 1U, 16000U, 44100U, 48000U, 4294967295U});
    audio.channels = chance.OneOf<std::uint16_t>({0, 1, 1, 2, 2, 65535});
    // "nc" comes 17 times in 24: two of the three entries, and one in eight of the garbage texts.
    audio.model_name = chance.OneOf<std::string>({"nc", "nc", chance.Text()});
    audio.cloud_inferencing = chance.Coin();
    // This callback owns the host too, which is why Run has to close the processors and not just
    // the SDK.
    audio.audio_pipeline_state_notify = Callback("(a processor's state)");
    if (chance.OneOf({0, 0, 0, 1}) == 1)
      attributes.lt_config = {chance.Text(), chance.Text(), chance.Text(), CrossfadeMixerConfig{-1, 1 << 30}};
    return attributes;
  }

  // Mostly good ones, or there would be few transcripts.
  ProcessorAttributes AsrAttributes(Chance& chance) {
    ProcessorAttributes attributes{.audio_attributes = {.sampling_rate = 16000, .model_name = "stt"}};
    // Replaces all attributes, so the ones for ASR must be set after it.
    if (chance.OneOf({0, 0, 1}) == 1) attributes = Attributes(chance);
    attributes.asr_attributes = ASRAttributes{.redaction = chance.Coin()};
    if (!chance.Rarely()) attributes.asr_attributes->callback_ = Callback("(a transcript)");
    return attributes;
  }

  Shared<IAudioProcessor>& Either(Chance& chance) { return chance.Coin() ? converter_ : transcriber_; }

  // By chance alone these steps would hardly ever come in this order, and so bring a transcript.
  void TakeACall(Chance& chance, ITalvoAppSdk& sdk) {
    sdk.ActivateApiKey("key");
    // The tones go to this processor to the end, even if another thread puts a different one into
    // `transcriber_`.
    const std::shared_ptr<IAudioProcessor> processor = sdk.CreateAudioProcessor(AsrAttributes(chance));
    if (!processor) return;
    transcriber_.Set(processor);
    for (int turns = chance.OneOf({1, 2, 12}); turns > 0; --turns) PressKeys(chance, processor);
    // Only empties the holder: the processor lives at least until the local pointer goes on
    // return.
    if (chance.Coin()) transcriber_.Set(nullptr);
  }

  // Far too fast, and other threads talk in between. A frame has room for a second channel.
  static void PressKeys(Chance& chance, const std::shared_ptr<IAudioProcessor>& processor) {
    // 50 ms at the 16000 Hz that AsrAttributes mostly asks for. With the sleep of 200 microseconds
    // below, a frame comes up to 250 times too fast.
    constexpr std::size_t kFrame = 800;
    if (!processor) return;
    const std::vector<float> turn = test::KeypadTurn(chance.OneOf({"2", "0428#", "4111111111111111"}));
    // Stops while two frames' worth of samples is left to read. A turn of 2400 samples gives
    // frames at 0 and 800, and its last 800 samples are not sent as a frame; a turn below 1600
    // gives none.
    for (std::size_t done = 0; done + 2 * kFrame <= turn.size(); done += kFrame) {
      processor->ProcessFrame({&turn[done], kFrame});
      std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
  }

  // The processor may belong to an SDK that has ended.
  void PushGarbage(Chance& chance) {
    const std::shared_ptr<IAudioProcessor> processor = Either(chance).Get();
    if (!processor) return;
    // 1e38 is finite, but its square overflows a float. NaN and infinity spread through sums, and
    // the last value is the smallest float above zero.
    const float sample =
        chance.OneOf({0.1F, 1e38F, NAN, -INFINITY, std::numeric_limits<float>::denorm_min()});
    // Enough for the frame of 10000 with two channels. The two largest sizes below reach far
    // beyond it, so they rely on ProcessFrame to turn them down before it reads.
    const std::vector<float> samples(20000, sample);
    for (int frame = 0; frame < 10; ++frame) {
      processor->ProcessFrame({chance.OneOf<const float*>({samples.data(), samples.data(), nullptr}),
                               chance.OneOf<std::size_t>({0, 1, 160, 480, 10000, std::size_t{1} << 60,
                                                          static_cast<std::size_t>(-1)})});
    }
  }

  support::Event& ended_;
  // Never changed, so all threads copy it without a lock.
  const AppInitParams params_;
  const Caller caller_;
  Shared<IAudioProcessor> converter_;
  Shared<IAudioProcessor> transcriber_;
  Shared<ITalvoAppSdk> sdk_;
};

}  // namespace talvo
