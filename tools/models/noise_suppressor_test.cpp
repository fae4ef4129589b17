// The packaged noise suppressor, heard on ONNX Runtime alone.
#include <algorithm>
#include <cmath>
#include <ctime>
#include <limits>

#include <gtest/gtest.h>

#include "models/bare_network.h"
#include "models/noisy_speech.h"
#include "models/test_models.h"

namespace talvo::test {
namespace {

// At 16 samples a millisecond this is 20 ms: the sound of input sample i comes out as sample i +
// 320.
constexpr std::size_t kDelay = 320;
constexpr std::size_t kMillisecond = 16;

// Reads the file at the first call and keeps the bytes until the program ends, so that later
// conversions don't read it again.
const std::string& Graph() {
  static const std::string graph =
      ReadBytes(PackagedModels() + "/OB-NC1.0.ONNX.hdf5", "models/snc_model/model/model_graph");
  return graph;
}

// The sound that comes out for all whole blocks of `sound`.
std::vector<float> Convert(std::span<const float> sound, std::size_t block_length) {
  // Each call has a network of its own, so the tests don't share one.
  BareNetwork network(Graph(), block_length);
  std::vector<float> result;
  // What is left after the last whole block is dropped, so the result can be shorter than the
  // sound. The block length must not be 0, or the loop would never end.
  for (; sound.size() >= block_length; sound = sound.subspan(block_length)) {
    const std::span<const float> block = network.Run(sound.first(block_length));
    result.insert(result.end(), block.begin(), block.end());
  }
  return result;
}

TEST(NoiseSuppressor, LowersNoiseAndKeepsSpeech) {
  struct {
    const char* name;
    Noise noise;
    double decibels;
  } const cases[] = {{"white, 10 dB", Noise::White, 10},
                     {"white, 15 dB", Noise::White, 15},
                     {"fan, 10 dB", Noise::Fan, 10},
                     {"fan, 15 dB", Noise::Fan, 15}};
  for (const auto& [name, noise, decibels] : cases) {
    const NoisySpeech recording(noise, decibels);
    const Change change = Compare(recording, Convert(recording.both, 20 * kMillisecond), kDelay);
    printf("%s: noise %.1f dB, speech %.1f dB\n", name, change.pauses, change.speech);
    // In the pauses less than about a sixteenth of the noise power may be left, while the speech
    // may change by a factor of roughly 0.8 to 1.26 in amplitude.
    EXPECT_LT(change.pauses, -12) << name;
    EXPECT_NEAR(change.speech, 0, 2) << name;
  }
}

TEST(NoiseSuppressor, GivesCleanSpeechBackAfterItsDelay) {
  // At 60 dB the noise has a thousandth of the speech's amplitude, far too little to matter for
  // the limit of one percent below.
  const std::vector<float> speech = NoisySpeech(Noise::White, 60).both;
  const std::vector<float> result = Convert(speech, 20 * kMillisecond);
  double power = 0, error = 0;
  for (std::size_t i = 0; i + kDelay < result.size(); ++i) {
    power += speech[i] * speech[i];
    error += std::pow(result[i + kDelay] - speech[i], 2);
  }
  EXPECT_LT(error, 0.01 * power);  // a shift by one sample alone makes 0.18
}

TEST(NoiseSuppressor, SoundsTheSameInBlocksOfAnyLength) {
  const NoisySpeech recording(Noise::Fan, 10);
  // Cut to a multiple of 800 samples, which blocks of 160, 320 and 800 samples all divide, so that
  // no length leaves a rest and the results are equally long.
  const std::size_t length = recording.both.size() / (50 * kMillisecond) * (50 * kMillisecond);
  const std::span<const float> sound = std::span(recording.both).first(length);
  const std::vector<float> whole = Convert(sound, length);
  for (const std::size_t milliseconds : {10, 20, 50}) {
    const std::vector<float> pieces = Convert(sound, milliseconds * kMillisecond);
    // Ends the test here if the lengths differ, before the loop could read past the shorter
    // result.
    ASSERT_EQ(pieces.size(), whole.size());
    float difference = 0;
    for (std::size_t i = 0; i < length; ++i)
      difference = std::max(difference, std::abs(pieces[i] - whole[i]));
    EXPECT_LT(difference, 1e-4) << milliseconds << " ms";
  }
}

TEST(NoiseSuppressor, RecoversFromSamplesThatAreNoNumbers) {
  std::vector<float> sound = NoisySpeech(Noise::White, 15).both;
  const std::vector<float> undisturbed = Convert(sound, 20 * kMillisecond);
  // Both bad samples fall into the block that starts at 16000, the 51st of 320 samples.
  sound[16000] = std::numeric_limits<float>::quiet_NaN();
  sound[16001] = std::numeric_limits<float>::infinity();
  const std::vector<float> disturbed = Convert(sound, 20 * kMillisecond);
  // Looks nine seconds after the bad samples. If NaN had stayed in the network's state, the
  // comparison would fail, as NaN is near nothing.
  EXPECT_NEAR(disturbed.at(10 * 16000), undisturbed.at(10 * 16000), 1e-3);
}

TEST(NoiseSuppressor, NeedsLessThanATwentiethOfOneCore) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the time would be the sanitizer's";
#endif
  const std::vector<float> sound = NoisySpeech(Noise::White, 15).both;
  // Processor time of the whole process, so the work of other threads counts too, and waiting
  // doesn't.
  const std::clock_t start = std::clock();
  Convert(sound, 20 * kMillisecond);
  const double used = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  // Seconds of work for each second of sound: 0.3 s for 12 s would be 0.025.
  const double share = used / (static_cast<double>(sound.size()) / 16000);
  printf("%.2f %% of real time\n", 100 * share);
  EXPECT_LT(share, 0.05);
}

}  // namespace
}  // namespace talvo::test
