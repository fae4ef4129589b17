// A speech synthesiser speaks, random numbers make the noise.
#include "models/noisy_speech.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <numbers>
#include <random>
#include <stdexcept>

namespace talvo::test {
namespace {

// Has to agree with the rate that sox is told in kSpeak.
constexpr std::size_t kRate = 16000;
constexpr double kSpeechLevel = 0.1;  // root mean square, a usual level for a headset

// The breaks become the pauses in which noise is measured, and the padding puts a second of
// silence at either end. What arrives is bare floats without a header, as Speak() reads them.
constexpr const char* kSpeak =
    "espeak-ng -m -s 150 --stdout '"
    "Good morning, and thank you for calling. <break time=\"900ms\"/>"
    "My name is Anna, how may I help you today? <break time=\"900ms\"/>"
    "I see that your parcel left our warehouse on Monday. <break time=\"900ms\"/>"
    "It should arrive before noon tomorrow. <break time=\"900ms\"/>"
    "Is there anything else?' | sox -t wav - -r 16000 -c 1 -t f32 - pad 1 1";

std::vector<float> Speak() {
  // If popen fails, the pointer is null: the loop is skipped, pclose isn't called, and the length
  // check throws.
  const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(kSpeak, "r"), pclose);
  std::vector<float> samples, chunk(kRate);
  while (pipe) {
    const std::size_t count = std::fread(chunk.data(), sizeof(float), chunk.size(), pipe.get());
    if (count == 0) break;
    samples.insert(samples.end(), chunk.begin(), chunk.begin() + static_cast<std::ptrdiff_t>(count));
  }
  // The exit status isn't looked at, so a missing program shows only in the length. The padding
  // alone would make two seconds.
  if (samples.size() < 3 * kRate) throw std::runtime_error("espeak-ng and sox gave no speech");
  return samples;
}

// Rushing air, and the hum of the motor.
std::vector<float> MakeNoise(Noise kind, std::size_t length) {
  std::vector<float> noise(length);
  // The fixed seed gives the same noise in every run, so results can be compared.
  std::mt19937 random(1);
  std::normal_distribution<double> white;
  double air = 0;
  for (std::size_t i = 0; i < length; ++i) {
    const double time = static_cast<double>(i) / kRate;
    // A low-pass filter: each step keeps 0.89 of the old value and adds 0.11 of a new random one,
    // which weakens what lies above roughly 300 Hz. It draws a number for white noise too, so that
    // noise consists of every second number drawn.
    air += 0.11 * (white(random) - air);
    const double hum = 0.1 * std::sin(2 * std::numbers::pi * 118 * time);
    noise[i] = static_cast<float>(kind == Noise::White ? white(random) : air + hum);
  }
  return noise;
}

// Where the samples are those of speech, of a pause, or of neither.
enum class Part { Speech, Pause, Border };

// Judges windows of 800 samples by their power relative to the loudest one, so the overall level
// of the speech doesn't matter. It needs at least one whole window; an incomplete one at the end
// stays Border.
std::vector<Part> PartsOf(std::span<const float> speech) {
  constexpr std::size_t kWindow = kRate / 20;  // 50 ms
  constexpr std::size_t kMargin = 3;           // windows around speech that are no pause yet
  std::vector<double> power;
  for (std::size_t i = 0; i + kWindow <= speech.size(); i += kWindow) {
    double sum = 0;
    for (const float sample : speech.subspan(i, kWindow)) sum += sample * sample;
    power.push_back(sum / kWindow);
  }
  const double loudest = *std::ranges::max_element(power);
  std::vector<Part> parts(speech.size(), Part::Border);
  for (std::size_t i = 0; i < power.size(); ++i) {
    // The index is unsigned, so the margin is cut at the start instead of going below zero. Window
    // 1 looks at windows 0 to 4.
    const auto first = power.begin() + static_cast<std::ptrdiff_t>(i - std::min(i, kMargin));
    const auto last = power.begin() + static_cast<std::ptrdiff_t>(std::min(i + kMargin + 1, power.size()));
    Part part = Part::Border;
    if (power[i] > 0.01 * loudest) part = Part::Speech;
    // A pause needs the window and its three neighbours on both sides to be 60 dB below the
    // loudest, whereas 20 dB below still counts as speech. A silent window 100 ms after a word is
    // therefore Border, which keeps the fading word out of the noise measurement.
    if (*std::max_element(first, last) < 1e-6 * loudest) part = Part::Pause;
    std::fill_n(parts.begin() + static_cast<std::ptrdiff_t>(i * kWindow), kWindow, part);
  }
  return parts;
}

// Root mean square over the samples of one part. Without a single such sample it is 0 / 0, which
// is NaN.
double Level(std::span<const float> samples, std::span<const Part> parts, Part part) {
  double sum = 0, count = 0;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    if (parts[i] == part) sum += samples[i] * samples[i], ++count;
  }
  return std::sqrt(sum / count);
}

void Scale(std::vector<float>& samples, double factor) {
  for (float& sample : samples) sample *= static_cast<float>(factor);
}

}  // namespace

NoisySpeech::NoisySpeech(Noise kind, double decibels) : speech(Speak()) {
  // Found before scaling, but just as valid afterwards, since the limits are relative.
  const std::vector<Part> parts = PartsOf(speech);
  Scale(speech, kSpeechLevel / Level(speech, parts, Part::Speech));
  both = MakeNoise(kind, speech.size());
  // The noise is measured over the same samples as the speech. For 15 dB its level becomes 0.1 *
  // 10^(-0.75), about 0.018.
  Scale(both, kSpeechLevel / Level(both, parts, Part::Speech) * std::pow(10, -decibels / 20));
  // Until here `both` holds the noise alone.
  std::ranges::transform(speech, both, both.begin(), std::plus());
}

// Takes the parts from the clean speech, so noise left in the converted sound can't change what
// counts as a pause. `converted` may be at most `delay` samples longer than the recording; if it
// is shorter, the comparison ends early.
Change Compare(const NoisySpeech& recording, std::span<const float> converted, std::size_t delay) {
  const std::vector<Part> parts = PartsOf(recording.speech);
  double before = 0, after = 0, speech = 0, shared = 0;
  for (std::size_t i = kRate; i + delay < converted.size(); ++i) {
    const double result = converted[i + delay];
    if (parts[i] == Part::Pause) {
      before += recording.both[i] * recording.both[i];
      after += result * result;
    } else if (parts[i] == Part::Speech) {
      speech += recording.speech[i] * recording.speech[i];
      shared += recording.speech[i] * result;  // noise is unrelated to the speech and adds nothing here
    }
  }
  // The first is a ratio of powers, hence 10: a hundredth is -20 dB. The second is a ratio of
  // amplitudes, hence 20: speech at half its height gives shared / speech = 0.5, or -6 dB.
  return {10 * std::log10(after / before), 20 * std::log10(std::abs(shared) / speech)};
}

}  // namespace talvo::test
