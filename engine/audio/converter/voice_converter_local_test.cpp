// The converter's threads, with a model that does what the test wants. Real models are in
// raw_audio_processor_realtime_test.cpp.
#include "audio/converter/voice_converter_local.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <limits>

#include "catalogue/model_config.h"
#include "common/strings.h"
#include "models/test_models.h"
#include "support/engine_log.h"
#include "support/event.h"
#include "support/one_core.h"
#include "support/received.h"

namespace talvo {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;

// Halves what it gets. The tests push ones, so 0.5 tells converted sound from the original, which
// comes back as 1.
struct FakeModel final : nn::IVoiceConverter {
  nn::Result<void> LoadUnifiedModel(const std::string& path, const std::string& key) override {
    return LoadUnifiedModel(path, key, nullptr, nullptr);
  }
  nn::Result<void> LoadUnifiedModel(const std::string&, const std::string& key,
                                    const nn::SpeakerEmbeddingInfo* speaker,
                                    const nn::LoadModelOptions* options) override {
    speaker_id = speaker ? std::optional(std::get<int>(speaker->speaker)) : std::nullopt;
    load_options = options ? std::optional(*options) : std::nullopt;
    if (key == "missing") return nn::ErrorCode::MODEL_KEY_NOT_FOUND;
    return {};
  }
  nn::Result<void> UnloadModel() override { return {}; }
  nn::Result<void> ProcessSamples(std::vector<float>& samples) override {
    if (before_block) before_block();
    // Refuses before it touches the samples, because the converter then takes the block for the
    // unchanged original.
    if (samples.size() > longest) return nn::ErrorCode::INVALID_ARGUMENT;
    for (float& sample : samples) sample *= 0.5F;
    // Multiplied before divided, so 160 samples from 8000 to 48000 Hz become 960. The added
    // samples repeat the first one, already halved; only a block of equal samples stays even.
    samples.resize(samples.size() * out_rate / in_rate, samples.front());
    if (after_block) after_block(samples);
    return {};
  }
  nn::Result<void> SetMaxBufferSize(std::uint16_t size) override {
    longest = size;
    return {};
  }
  nn::Result<std::uint32_t> GetInputFrequency() override { return in_rate; }
  nn::Result<std::uint32_t> GetOutputFrequency() override { return out_rate; }
  nn::Result<std::uint32_t> GetLookAhead() override { return 0U; }

  std::uint32_t in_rate = 16000, out_rate = 16000;
  std::size_t longest = 800;
  // Both run on the worker thread. A test whose hook uses its own local variables must stop the
  // worker before these go, because the converter outlives the test's body.
  std::function<void()> before_block;
  std::function<void(std::vector<float>&)> after_block;
  // Of the last load.
  std::optional<int> speaker_id;
  std::optional<nn::LoadModelOptions> load_options;
};

// The converter owns the fake, and `model` only refers to it. `model` must stay declared before
// `converter`: it is bound first, while `fake` still holds the object.
struct Fixture {
  explicit Fixture(std::unique_ptr<FakeModel> fake = std::make_unique<FakeModel>())
      : model(*fake), converter(DeviceType::Microphone, std::move(fake)) {}

  // The length given here counts only as long as the file asks for none, since the file's wish
  // would win.
  void Load(int block_ms, std::string key = "snc_model") {
    converter.LoadUnifiedModel(
        ModelLoadConfig::ForModel(DeviceType::Microphone, ModelType::NoiseCancellation, block_ms, true,
                                  {.file = test::TestModel("no_wishes.hdf5"), .key = std::move(key)}));
  }
  void Push(std::size_t count, bool synth_enabled = true) {
    converter.ProcessSamples(synth_enabled, std::vector<float>(count, 1));
  }
  // Waits for so many converted samples.
  std::vector<float> Fetch(std::size_t count) {
    std::vector<float> out(count);
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    // Nothing is taken until all `count` samples are ready, so `count` must not exceed what the
    // output can hold.
    while (!converter.GetProcessedSamples(true, out)) {
      if (std::chrono::steady_clock::now() > deadline) {
        ADD_FAILURE() << "no sound came";
        break;
      }
      std::this_thread::yield();
    }
    return out;
  }

  FakeModel& model;
  VoiceConverterLocal converter;
};

struct VoiceConverterLocalTest : ::testing::Test, Fixture {};

// The audio thread's time may run out during a push, the more often the busier the machine is. A worker that
// takes the core when it is woken interrupts them all, in every round.
TEST_F(VoiceConverterLocalTest, TheWorkerLetsThePushEndWhenThereIsNoOtherCore) {
  // A worker that breaks into each push would be counted 100 times in a round; 80 is already too
  // many.
  constexpr int kPushes = 100, kTooMany = kPushes * 4 / 5;
  const support::OneCore one_core;
  std::atomic<bool> pushing = false;
  std::atomic<int> interruptions = 0;
  support::Received<bool> converted;
  model.before_block = [&] {
    // Runs as the model starts on a block. If `pushing` is still true then, the worker got the
    // core in the middle of the push.
    interruptions += pushing;
    converted.Add(true);
  };
  Load(20);
  const auto interruptions_of_a_round = [&] {
    interruptions = 0;
    converted.Clear();
    for (int i = 0; i < kPushes && !HasFailure(); ++i) {
      // Spins instead of sleeping, so the thread comes to the push with processor time just used.
      const auto end_of_own_work = std::chrono::steady_clock::now() + std::chrono::milliseconds(1);
      while (std::chrono::steady_clock::now() < end_of_own_work) continue;
      pushing = true;
      Push(320);
      pushing = false;
      // Waits until the model has begun this block, so that an interruption is counted for the
      // push that caused it. Nobody fetches the sound, which doesn't matter: the count is made
      // before the conversion.
      EXPECT_TRUE(converted.AwaitValue(true, i + 1)) << "no block was converted";
    }
    return interruptions.load();
  };
  int last = kPushes;
  // One round below the limit is enough, so a busy machine gets five tries. Starting `last` at 100
  // lets the first round run.
  for (int round = 0; round < 5 && last >= kTooMany; ++round) last = interruptions_of_a_round();
  converter.UnloadModel();
  EXPECT_LT(last, kTooMany);
}

TEST_F(VoiceConverterLocalTest, LoadsWithTheOverridesOrElseWithAValidSpeaker) {
  const auto load = [&](nn::SpeakerEmbeddingInfo speaker, const ModelConfigOverrides* overrides) {
    converter.LoadUnifiedModel(ModelLoadConfig::ForModel(
        DeviceType::Microphone, ModelType::AccentTranslation, 20, true,
        {.file = test::TestModel("no_wishes.hdf5"), .speaker_info = &speaker, .overrides = overrides}));
  };
  ModelConfigOverrides overrides;
  overrides.provider = Provider::OV;
  overrides.num_threads = 3;
  overrides.speaker_id = 7;
  load({.speaker = 4, .valid = true}, &overrides);
  // The overrides win although the speaker is valid too: 7, not 4.
  EXPECT_EQ(model.speaker_id, 7);
  EXPECT_THAT(model.load_options, testing::Optional(testing::FieldsAre(nn::ExecutionProvider::OPENVINO, 3)));
  load({.speaker = 4, .valid = true}, nullptr);
  EXPECT_EQ(model.speaker_id, 4);
  EXPECT_FALSE(model.load_options);
  // With neither overrides nor a valid speaker the converter calls the overload with two
  // arguments. That passes null for both, which clears the 4 of the load before.
  load({.speaker = -1}, nullptr);
  EXPECT_FALSE(model.speaker_id);
}

TEST_F(VoiceConverterLocalTest, TakesNoBooleanForALengthOfBlocks) {
  converter.LoadUnifiedModel(ModelLoadConfig::ForModel(DeviceType::Microphone, ModelType::NoiseCancellation,
                                                       20, true,
                                                       {.file = test::TestModel("true_length.hdf5")}));
  // The length falls back to the configured 20 ms, 320 samples at 16000 Hz. Had true been read as
  // 1 ms, it would be 16.
  EXPECT_EQ(model.longest, 320);
}

TEST_F(VoiceConverterLocalTest, ConvertsWholeBlocks) {
  model.in_rate = 8000;
  model.out_rate = 48000;
  Load(20);
  Push(159);
  // The first push is one sample short of a block and wakes nobody. This one makes 329 samples and
  // wakes the worker once, which must then take both blocks. Nine samples remain, too few for
  // another.
  Push(170);  // two blocks of 160 and a rest
  const std::vector<float> out = Fetch(2 * 960);
  EXPECT_EQ(out.size(), 2U * 960);
  EXPECT_THAT(out, Each(0.5F));
  std::vector<float> more(1);
  EXPECT_FALSE(converter.GetProcessedSamples(true, more));
}

TEST_F(VoiceConverterLocalTest, GivesTheModelBlocksOfAnyLength) {
  model.in_rate = model.out_rate = 48000;
  Load(100);
  // 4800 samples are more than the 800 that the fake takes at first. Had the load not raised its
  // limit, the model would refuse the block and the original would come out as 1.
  Push(4800);
  EXPECT_THAT(Fetch(4800), Each(0.5F));
}

TEST_F(VoiceConverterLocalTest, GivesTheOriginalBackWhileConversionIsOff) {
  model.in_rate = 8000;
  model.out_rate = 48000;
  Load(20);
  Push(1000, false);
  std::vector<float> out(960);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(converter.GetProcessedSamples(false, out));
  EXPECT_NEAR(out.back(), 1, 1e-2);
  // 1025 samples at 48000 Hz are 170.8 at 8000 Hz. The nines would show if the end of the buffer
  // weren't filled.
  out.assign(1025, 9);  // no whole number of samples makes so many
  EXPECT_TRUE(converter.GetProcessedSamples(false, out));
  EXPECT_NEAR(out[1000], 1, 1e-2);
  // 4800 samples need 800 of the input. Of the 1000 pushed only about 350 are left.
  out.resize(4800);
  EXPECT_FALSE(converter.GetProcessedSamples(false, out));
}

TEST_F(VoiceConverterLocalTest, ASlowModelHoldsNobodyUp) {
  support::Event go_on;
  model.before_block = [&] { go_on.wait(); };
  Load(20);
  // The model stands still until the loop is over, so a push that waited for it would never
  // return.
  for (int i = 0; i < 100; ++i) Push(320);  // two seconds of sound: most of it doesn't fit
  go_on.set();
  // Twenty blocks are 400 ms, which surely fit into rings of at least 500 ms.
  EXPECT_THAT(Fetch(320 * 20), Each(0.5F));
  converter.UnloadModel();
}

// A host that has stalled for 400 ms delivers its late frames together, faster than the model takes them.
TEST_F(VoiceConverterLocalTest, LosesNoSampleAfterStalls) {
  for (const std::uint32_t rate : {16000, 48000}) {
    model.in_rate = model.out_rate = rate;
    Load(20);
    std::size_t pushed = 0;
    const auto push = [&] {
      // Each block carries its own number, so a lost, repeated or misplaced one shows in the
      // comparison below.
      converter.ProcessSamples(true, std::vector<float>(rate / 50, static_cast<float>(pushed++)));
    };
    for (std::size_t fetched = 0; fetched < 400; ++fetched) {
      // In round 10 ten blocks have been pushed and fetched, so 20 more come at once. With the
      // regular push after them 21 blocks, or 420 ms, are under way, still less than the rings
      // hold.
      if (fetched == 10 || fetched == 200)
        while (pushed < fetched + 20) push();
      push();
      ASSERT_THAT(Fetch(rate / 50), Each(0.5F * static_cast<float>(fetched))) << rate;
    }
    converter.UnloadModel();
  }
}

TEST_F(VoiceConverterLocalTest, MakesOneGapOfManyShortOnes) {
  support::Received<int> blocks;
  model.before_block = [&] { blocks.Add(0); };
  Load(20);
  std::vector<float> out(40);  // a quarter of the shortest gap
  EXPECT_FALSE(converter.GetProcessedSamples(true, out));
  Push(640);
  // The model begins the second block only after the first has gone to the output, so 320 samples
  // are ready now.
  blocks.Await(2);  // the first one is ready
  // Sound is there, yet the gap goes on until it is 160 samples long: one failed call before the
  // push and these three, 40 samples each. The eight calls after them take the 320 samples of the
  // first block.
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(converter.GetProcessedSamples(true, out));
  for (int i = 0; i < 8; ++i) EXPECT_TRUE(converter.GetProcessedSamples(true, out));
  converter.UnloadModel();
}

TEST_F(VoiceConverterLocalTest, SilencesSamplesThatAreNoNumber) {
  constexpr float kWrong = std::numeric_limits<float>::quiet_NaN();
  std::vector<float> converted;
  // Sample 0 checks the silencing before the model, sample 1 the one after it. The copy shows what
  // the model made of its input before the infinity is put in.
  model.after_block = [&](std::vector<float>& block) {
    converted = block;
    block[1] = -std::numeric_limits<float>::infinity();
  };
  Load(20);
  std::vector<float> block(320, 1);
  block[0] = kWrong;
  converter.ProcessSamples(true, block);
  const std::vector<float> out = Fetch(320);
  EXPECT_EQ(converted[0], 0);
  EXPECT_THAT(std::vector(out.begin(), out.begin() + 3), ElementsAre(0, 0, 0.5F));
}

TEST_F(VoiceConverterLocalTest, GivesTheOriginalAndOneLineInTheLogWhenTheModelAlwaysFails) {
  for (const std::uint32_t out_rate : {16000, 48000}) {
    model.out_rate = out_rate;
    Load(20);
    // Must follow the load, which sets the limit to 320. From here on each block is refused.
    model.SetMaxBufferSize(100);
    const support::EngineLog log;
    for (int i = 0; i < 10; ++i) Push(320);
    // Nine of the ten blocks are enough, so the count needn't come out exactly when the rate
    // changes. A value near 1 is the original; converted sound would be 0.5.
    EXPECT_NEAR(Fetch(out_rate / 50 * 9).back(), 1, 1e-2);
    // Stops the worker before the log is read, so no late line is missed. The next load starts
    // with a fresh limiter, and so the second rate gets its line too.
    converter.UnloadModel();
    EXPECT_EQ(std::ranges::count_if(Split(log.Text(), '\n'),
                                    [](const std::string& line) {
                                      return line.ends_with("ProcessSamples failed err = INVALID_ARGUMENT");
                                    }),
              1);
  }
}

TEST_F(VoiceConverterLocalTest, ForgetsWhatItHadConvertedBeforeConversionWentOff) {
  Load(20);
  for (int i = 0; i < 5; ++i) Push(320);
  // The one sample beyond four blocks makes this wait for the fifth. Otherwise that block could
  // reach the output after the switch had emptied it.
  Fetch(4 * 320 + 1);  // the rest of the last block stays
  std::vector<float> out(320);
  Push(320, false);
  // Empties the output and also takes the 320 samples just pushed, so the fours below are alone in
  // both rings. Leftover sound would come out as 0.5 before the twos.
  EXPECT_TRUE(converter.GetProcessedSamples(false, out));
  converter.ProcessSamples(true, std::vector<float>(320, 4));
  EXPECT_THAT(Fetch(320), Each(2));
}

TEST_F(VoiceConverterLocalTest, KeepsItsModelWhenItRefusesAnother) {
  Load(20);
  const auto translation = ModelLoadConfig::ForLanguageTranslation(DeviceType::Microphone, 20, true, {});
  // Both refusals come before the worker is stopped, so the first model still converts the push
  // below.
  EXPECT_THROW(converter.LoadUnifiedModel(translation), std::runtime_error);
  EXPECT_THROW(converter.LoadUnifiedModel({}), std::runtime_error);
  Push(320);
  EXPECT_THAT(Fetch(320), Each(0.5F));

  // These two fail after the worker has stopped. Until a load succeeds even the original can't be
  // read back.
  EXPECT_THROW(Load(1000), nn::Exception);  // longer than what the rings hold
  EXPECT_THROW(Load(20, "missing"), nn::Exception);
  std::vector<float> out(1);
  Push(320, false);
  EXPECT_FALSE(converter.GetProcessedSamples(false, out));
  Load(20);
  Push(320);
  EXPECT_THAT(Fetch(320), Each(0.5F));
  converter.UnloadModel();
  EXPECT_FALSE(converter.GetProcessedSamples(true, out));
}

TEST_F(VoiceConverterLocalTest, SwitchesConversionOnAndOffWhileTheModelWorks) {
  Load(5);
  std::vector<float> out(160);
  for (int i = 0; i < 5000; ++i) {
    // Each push is two blocks of 80 samples, and every third turns conversion off, so both threads
    // reach for the same input. Whether sound is ready depends on their timing, so the result
    // isn't checked.
    Push(160, i % 3 != 0);
    converter.GetProcessedSamples(i % 3 != 0, out);
  }
  Push(160);
  // Fails after ten seconds if the worker didn't survive the switching.
  Fetch(80);
}

TEST(VoiceConverterLocal, EndsItsWorkerAtAnyMoment) {
  for (int i = 0; i < 500; ++i) {
    Fixture fixture;
    fixture.Load(20);
    // The fixture is destroyed right after this, so the worker may be stopped before it first
    // waits, while it waits or, in the even rounds, with a block in hand.
    if (i % 2 == 0) fixture.Push(320);
  }
}

}  // namespace
}  // namespace talvo
