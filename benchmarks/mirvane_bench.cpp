// What the inference library costs on top of ONNX Runtime.
#include <array>
#include <memory>
#include <stdexcept>

#include <malloc.h>

#include "mirvane/mirvane.h"
#include "models/bare_network.h"
#include "models/noisy_speech.h"
#include "models/test_models.h"
#include "side_by_side.h"

namespace talvo::nn {
namespace {

constexpr std::size_t kBlock = 320;  // 20 ms

struct Model {
  std::string file;
  std::string key;

  std::string Graph() const { return test::ReadBytes(file, "models/" + key + "/model/model_graph"); }
  std::unique_ptr<IVoiceConverter> Load() const {
    std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
    if (!voice->LoadUnifiedModel(file, key).ok()) throw std::runtime_error("the model doesn't load");
    return voice;
  }
};

// The packaged noise suppressor, which is small, and a network as large as those that change voices.
Model Suppressor() {
  return {test::PackagedModels() + "/OB-NC1.0.ONNX.hdf5", "snc_model"};
}
Model Voice() {
  return {test::TestModel("voice.hdf5"), "voice"};
}

void BM_MirvaneConvertBlock(benchmark::State& state) {
  const std::unique_ptr<IVoiceConverter> voice = Suppressor().Load();
  test::BareNetwork bare(Suppressor().Graph(), kBlock);
  const std::vector<float> sound = test::NoisySpeech(test::Noise::Fan, 10).both;
  const std::vector<float> next(sound.begin() + 16000, sound.begin() + 16000 + kBlock);
  std::vector<float> block;
  SideBySide(
      state,
      [&] {
        block = next;
        if (!voice->ProcessSamples(block).ok()) throw std::runtime_error("the block isn't converted");
      },
      [&] { benchmark::DoNotOptimize(bare.Run(next)); });
}
BENCHMARK(BM_MirvaneConvertBlock)->UseManualTime()->MinTime(2);

// Making a session takes several times as long when its memory has to come from the system as when the
// process still has that of the last one. Left to itself malloc() keeps it in one run and not in the next, so
// here it is told: "reused:0" is a first load, "reused:1" one right after the end of another.
void BM_MirvaneLoadModel(benchmark::State& state, const Model& model) {
  const bool reused = state.range(0) != 0;
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  void (*const give_memory_back)() = [] { malloc_trim(0); };

  const std::string graph = model.Graph();
  const Ort::Env environment(ORT_LOGGING_LEVEL_WARNING);
  Ort::SessionOptions options;
  options.SetIntraOpNumThreads(1);
  SideBySide(
      state, [&] { model.Load(); },
      [&] { const Ort::Session session(environment, graph.data(), graph.size(), options); },
      reused ? nullptr : give_memory_back);
}

void BothWays(benchmark::internal::Benchmark* load) {
  load->ArgName("reused")->DenseRange(0, 1)->UseManualTime()->MinTime(2);
}
BENCHMARK_CAPTURE(BM_MirvaneLoadModel, suppressor, Suppressor())->Apply(BothWays);
BENCHMARK_CAPTURE(BM_MirvaneLoadModel, voice, Voice())->Apply(BothWays);

// The network here only looks its words up, so the difference tells more than the ratio: it is what tokenizer and
// rules add to a network of any size.
void BM_MirvaneRedact(benchmark::State& state) {
  const std::string file = test::TestModel("names.hdf5");
  const std::unique_ptr<IPIIRedaction> model(MirvanePIIRedaction_Create());
  if (!model->LoadUnifiedModel(file, "pii").ok()) throw std::runtime_error("the model doesn't load");
  const std::string sentence = "My name is John Smith and my number is 5551234567";

  const std::string graph = test::ReadBytes(file, "onnx_models/pii/MODEL/model_graph");
  const Ort::Env environment(ORT_LOGGING_LEVEL_WARNING);
  Ort::SessionOptions options;
  options.SetIntraOpNumThreads(1);
  Ort::Session session(environment, graph.data(), graph.size(), options);
  std::array<std::int64_t, 12> tokens = {2, 1, 1, 1, 4, 6, 1, 1, 1, 1, 1, 3};  // of the sentence
  const std::array<std::int64_t, 2> shape = {1, tokens.size()};
  const Ort::Value input =
      Ort::Value::CreateTensor(Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault),
                               tokens.data(), tokens.size(), shape.data(), shape.size());
  const char* const input_name = "input_ids";
  const char* const output_name = "y";
  SideBySide(
      state, [&] { benchmark::DoNotOptimize(model->Redact(sentence).value()); },
      [&] { session.Run(Ort::RunOptions(nullptr), &input_name, &input, 1, &output_name, 1); });
}
BENCHMARK(BM_MirvaneRedact)->UseManualTime();

}  // namespace
}  // namespace talvo::nn
