// talvo_recording: speech in fan noise, for the demo, and what a conversion made of it.
//
//   talvo_recording make > before.f32
//   talvo_recording compare < after.f32
//
// Both read and write mono 32-bit float samples at 16 kHz. `compare` finds out by itself how late the
// converted sound is.
#include <algorithm>
#include <cstdio>
#include <exception>
#include <span>
#include <string_view>
#include <vector>

#include "models/noisy_speech.h"

namespace {

using talvo::test::NoisySpeech;

constexpr std::size_t kRate = 16000;
// After a stall the conversion shortens pauses, and since the stall's missing sound isn't in the file, what
// follows comes early. With so much silence in front it is always late.
constexpr std::size_t kEarliest = kRate / 2;

std::vector<float> ReadSamples() {
  std::vector<float> samples(1 << 22);
  samples.resize(kEarliest +
                 std::fread(&samples[kEarliest], sizeof(float), samples.size() - kEarliest, stdin));
  return samples;
}

// The delay at which the converted sound agrees best with a piece of the speech; that of the piece before where
// nobody speaks.
std::size_t FindDelay(std::span<const float> speech, std::span<const float> converted, std::size_t before) {
  constexpr std::size_t kStep = 4;  // every fourth sample is enough to tell
  double best = 0;
  for (std::size_t i = 0; i < speech.size(); i += kStep) best += speech[i] * speech[i] / 2;
  std::size_t delay = before;
  for (std::size_t late = 0; late < kEarliest + kRate && late + speech.size() <= converted.size(); ++late) {
    double agreement = 0;
    for (std::size_t i = 0; i < speech.size(); i += kStep) agreement += speech[i] * converted[late + i];
    if (agreement > best) best = agreement, delay = late;
  }
  return delay;
}

// The converted sound at the times of the recording. On a busy machine its delay changes on the way.
std::vector<float> WithoutDelay(std::span<const float> speech, std::span<const float> converted) {
  constexpr std::size_t kPiece = kRate / 2;
  std::vector<float> result;
  std::size_t delay = kEarliest;
  for (std::size_t begin = 0; begin + kPiece <= speech.size(); begin += kPiece) {
    const auto rest = converted.subspan(std::min(begin, converted.size()));
    delay = FindDelay(speech.subspan(begin, kPiece), rest, delay);
    const auto late = rest.subspan(std::min(delay, rest.size()));
    const auto piece = late.first(std::min(kPiece, late.size()));
    result.insert(result.end(), piece.begin(), piece.end());
  }
  return result;
}

int Run(std::string_view command) {
  const NoisySpeech recording(talvo::test::Noise::Fan, 15);
  if (command == "make") {
    const std::size_t written =
        std::fwrite(recording.both.data(), sizeof(float), recording.both.size(), stdout);
    return written == recording.both.size() ? 0 : 1;
  }
  const auto [pauses, speech] = Compare(recording, WithoutDelay(recording.speech, ReadSamples()), 0);
  std::printf("Noise in the pauses: %+.1f dB\nLevel of the speech: %+.1f dB\n", pauses, speech);
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view command = argc == 2 ? argv[1] : "";
  if (command != "make" && command != "compare") {
    std::fputs("usage: talvo_recording make|compare\n", stderr);
    return 2;
  }
  try {
    return Run(command);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "talvo_recording: %s\n", error.what());
    return 1;
  }
}
