// What a processor costs on top of what it needs: sample-rate conversion on the audio thread and the network
// on the worker. The model is the packaged noise suppressor.
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>
#include <vector>

#include "audio/converter/passthrough_converter.h"
#include "audio/frames/raw_audio_processor.h"
#include "common/threads.h"
#include "models/bare_network.h"
#include "models/test_models.h"
#include "samples/semaphore.h"
#include "side_by_side.h"
#include "support/one_core.h"
#include "support/thread_cost.h"

namespace talvo {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kModelRate = 16000;
constexpr std::chrono::milliseconds kBlock(20);  // of the model
constexpr std::size_t kBlockLength = 320;

// Ten milliseconds of stereo at 48 kHz, with a converter in place of the model that copies. Down and up again
// is what the bare library has to do.
void BM_AudioProcessFrame(benchmark::State& state) {
  constexpr std::size_t kFrame = 480, kModelFrame = 160;
  RawAudioConverterEngine engine(
      InitParams{},
      {.host = {.audio_attributes = {.sampling_rate = 48000, .channels = 2, .model_name = "any"}}},
      [](auto&&...) { return std::make_unique<PassthroughVoiceConverter>(kModelRate, kModelRate); });
  const std::vector<float> stereo(2 * kFrame, 0.5F);
  const std::vector<float> mono(kFrame, 0.5F);
  std::vector<float> small(kModelFrame + 1), large(kFrame + 1);
  SrcResampler down, up;
  SideBySide(
      state,
      [&] {
        benchmark::DoNotOptimize(engine.ProcessFrame({stereo.data(), kFrame}));
      },
      [&] {
        const std::size_t count = down.Resample(mono, small, 48000, kModelRate, 1);
        benchmark::DoNotOptimize(up.Resample(std::span(small).first(count), large, kModelRate, 48000, 1));
      });
}
BENCHMARK(BM_AudioProcessFrame)->UseManualTime();

std::unique_ptr<RawAudioProcessor> MakeProcessor() {
  InitParams params;
  params.models_dir = test::PackagedModels();
  const AudioAttributes audio{.sampling_rate = kModelRate, .cloud_inferencing = false};
  return std::make_unique<RawAudioProcessor>(
      params, AudioProcessorAttributes{.host = {.audio_attributes = audio}}, nullptr);
}

// What a clock of the system says, in seconds.
double Seconds(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

// A network that waits for its blocks on a thread of its own, as each call needs it.
class BareStream {
 public:
  explicit BareStream(const std::string& graph) : network_(graph, kBlockLength) {
    WakeWithoutPreempting(worker_.get_id());
  }
  ~BareStream() {
    worker_.request_stop();
    block_ready_.Post();
  }
  void Convert() { block_ready_.Post(); }

 private:
  void Run(const std::stop_token& stop) {
    const std::vector<float> block(kBlockLength, 0.1F);
    for (block_ready_.Wait(); !stop.stop_requested(); block_ready_.Wait())
      benchmark::DoNotOptimize(network_.Run(block));
  }

  test::BareNetwork network_;
  Semaphore block_ready_;
  std::jthread worker_{[this](const std::stop_token& stop) { Run(stop); }};
};

// How many processors one core serves, beside the number of bare networks: "bare" are those on threads of
// their own, "loop" those that one thread runs one after the other, which no call could wait for but which is
// the least that they can cost. All work in real time and in turns, so that whatever else the machine does
// disturbs them alike, and one has come to rest before the next begins; only time that the core spent on them
// counts. "gaps" are frames that came back empty after the first second: none on a quiet machine.
void BM_AudioProcessorsPerCore(benchmark::State& state) {
  constexpr int kStreams = 8;  // of each
  constexpr int kFirstSecond = 50, kFrames = 500;
  const support::OneCore one_core;

  const std::string graph =
      test::ReadBytes(test::PackagedModels() + "/OB-NC1.0.ONNX.hdf5", "models/snc_model/model/model_graph");
  std::vector<std::unique_ptr<RawAudioProcessor>> processors;
  std::vector<std::unique_ptr<BareStream>> streams;
  std::vector<std::unique_ptr<test::BareNetwork>> networks;
  for (int i = 0; i < kStreams; ++i) {
    processors.push_back(MakeProcessor());
    streams.push_back(std::make_unique<BareStream>(graph));
    networks.push_back(std::make_unique<test::BareNetwork>(graph, kBlockLength));
  }
  const std::vector<float> frame(kBlockLength, 0.1F);
  for (auto _ : state) {
    int gaps = 0;
    double processor_work = 0, stream_work = 0, loop_work = 0;
    auto next = Clock::now();
    const auto run_all = [&](const auto& these, double& work, auto run) {
      work -= Seconds(CLOCK_PROCESS_CPUTIME_ID);
      for (const auto& each : these) run(*each);
      std::this_thread::sleep_until(next += Clock::duration(kBlock) / 3);
      work += Seconds(CLOCK_PROCESS_CPUTIME_ID);
    };
    for (int i = 0; i < kFrames; ++i) {
      if (i == kFirstSecond) gaps = 0, processor_work = stream_work = loop_work = 0;
      run_all(processors, processor_work, [&](RawAudioProcessor& processor) {
        if (processor.ProcessFrame({frame.data(), frame.size()}).frame_count == 0) ++gaps;
      });
      run_all(streams, stream_work, [](BareStream& stream) { stream.Convert(); });
      run_all(networks, loop_work,
              [&](test::BareNetwork& network) { benchmark::DoNotOptimize(network.Run(frame)); });
    }
    const double sound = kStreams * (kFrames - kFirstSecond) * std::chrono::duration<double>(kBlock).count();
    state.counters["processors"] = sound / processor_work;
    state.counters["bare"] = sound / stream_work;
    state.counters["loop"] = sound / loop_work;
    state.counters["ratio"] = stream_work / processor_work;
    state.counters["ratio_loop"] = loop_work / processor_work;
    state.counters["gaps"] = gaps;
  }
}
BENCHMARK(BM_AudioProcessorsPerCore)->Iterations(1)->Unit(benchmark::kSecond);

// What the audio thread does besides computing, per frame after the first second.
void BM_AudioThreadCost(benchmark::State& state) {
  const std::unique_ptr<RawAudioProcessor> processor = MakeProcessor();
  const std::vector<float> frame(kBlockLength, 0.1F);
  long allocations = 0, waits = 0;
  for (auto _ : state) {
    auto next = Clock::now();
    for (int i = 0; i < 200; ++i) {
      std::this_thread::sleep_until(next += kBlock);
      const support::ThreadCost cost;
      processor->ProcessFrame({frame.data(), frame.size()});
      if (i < 50) continue;
      allocations += cost.Allocations();
      waits += cost.Waits();
    }
  }
  state.counters["allocations"] = static_cast<double>(allocations);
  state.counters["waits"] = static_cast<double>(waits);
}
BENCHMARK(BM_AudioThreadCost)->Iterations(1)->Unit(benchmark::kSecond);

int Entries(const char* directory) {
  return static_cast<int>(std::distance(std::filesystem::directory_iterator(directory), {}));
}

double ResidentMegabytes() {
  long pages = 0;
  std::ifstream("/proc/self/statm") >> pages >> pages;
  return static_cast<double>(pages * sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// A thousand processors come and go, a hundred at a time.
void BM_AudioCreateProcessor(benchmark::State& state) {
  MakeProcessor();
  const int threads = Entries("/proc/self/task"), descriptors = Entries("/proc/self/fd");
  double megabytes = 0;
  for (auto _ : state) {
    for (int i = 0; i < 10; ++i) {
      const double before = ResidentMegabytes();
      std::vector<std::unique_ptr<RawAudioProcessor>> processors;
      while (processors.size() < 100) processors.push_back(MakeProcessor());
      megabytes = std::max(megabytes, (ResidentMegabytes() - before) / 100);
    }
  }
  state.counters["MB_each"] = megabytes;
  state.counters["threads_left"] = Entries("/proc/self/task") - threads;
  state.counters["descriptors_left"] = Entries("/proc/self/fd") - descriptors;
}
BENCHMARK(BM_AudioCreateProcessor)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace talvo
