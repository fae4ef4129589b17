// Speech in steady noise, to try noise cancellation with, and a measure of what became of both.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace talvo::test {

enum class Noise { White, Fan };

// Five short sentences with pauses between them, mono at 16 kHz. They begin after one second of noise alone.
struct NoisySpeech {
  // The speech is `decibels` louder than the noise while somebody speaks. Needs espeak-ng and sox, and throws
  // std::runtime_error without them.
  NoisySpeech(Noise kind, double decibels);

  std::vector<float> speech;  // alone
  std::vector<float> both;    // what a microphone picks up
};

// In decibels, after the first second: how much louder the sound in the pauses became, and how much louder
// the speech itself is in what came out.
struct Change {
  double pauses, speech;
};

// `converted` is recording.both as some conversion gave it back, `delay` samples late.
Change Compare(const NoisySpeech& recording, std::span<const float> converted, std::size_t delay);

}  // namespace talvo::test
