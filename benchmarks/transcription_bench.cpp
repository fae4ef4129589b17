// What a processor that transcribes costs the audio thread, beside the conversion of the rate that it needs.
#include <chrono>
#include <thread>
#include <vector>

#include "models/test_models.h"
#include "pipeline/controller/raw_audio_qsi_processor.h"
#include "samples/resampler.h"
#include "side_by_side.h"
#include "support/temporary_directory.h"
#include "support/thread_cost.h"

namespace talvo {
namespace {

// Ten milliseconds of stereo at 48 kHz; the bare library gets them in mono. Both pause between frames, so that
// the ring never overflows: a frame that is dropped would cost less.
void BM_TranscriptionProcessFrame(benchmark::State& state) {
  constexpr std::size_t kFrame = 480;
  const support::TemporaryDirectory directory;
  RawAudioQsiProcessor processor({.storage_dir = directory.path(), .models_dir = test::TestModel("call")},
                                 {.callback_ = [](TextFrame&&) {}}, {.sampling_rate = 48000, .channels = 2},
                                 std::shared_ptr<StreamUsage>(new StreamUsage{"stream"}));
  const std::vector<float> stereo(2 * kFrame, 0.02F), mono(kFrame, 0.02F);
  std::vector<float> converted(kFrame);
  SrcResampler bare;
  for (int frame = 0; frame < 5; ++frame) processor.ProcessFrame({stereo.data(), kFrame});

  long allocations = 0;
  SideBySide(
      state,
      [&] {
        const long before = support::allocations_on_this_thread;
        processor.ProcessFrame({stereo.data(), kFrame});
        allocations += support::allocations_on_this_thread - before;
      },
      [&] { benchmark::DoNotOptimize(bare.Resample(mono, converted, 48000, 16000, 1)); },
      [] { std::this_thread::sleep_for(std::chrono::microseconds(500)); });
  state.counters["allocations"] = static_cast<double>(allocations);
}
BENCHMARK(BM_TranscriptionProcessFrame)->UseManualTime()->Iterations(2000);

}  // namespace
}  // namespace talvo
