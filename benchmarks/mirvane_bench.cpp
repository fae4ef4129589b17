// What the inference library costs on top of ONNX Runtime, with the packaged noise suppressor.
#include <memory>
#include <stdexcept>

#include "mirvane/mirvane.h"
#include "models/bare_network.h"
#include "models/noisy_speech.h"
#include "models/test_models.h"
#include "side_by_side.h"

namespace talvo::nn {
namespace {

constexpr std::size_t kBlock = 320;  // 20 ms
constexpr char kKey[] = "snc_model";

std::string File() {
  return test::PackagedModels() + "/OB-NC1.0.ONNX.hdf5";
}

std::string Graph() {
  return test::ReadBytes(File(), "models/snc_model/model/model_graph");
}

std::unique_ptr<IVoiceConverter> Load() {
  std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  if (!voice->LoadUnifiedModel(File(), kKey).ok()) throw std::runtime_error("the model doesn't load");
  return voice;
}

void BM_MirvaneConvertBlock(benchmark::State& state) {
  const std::unique_ptr<IVoiceConverter> voice = Load();
  test::BareNetwork bare(Graph(), kBlock);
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

void BM_MirvaneLoadModel(benchmark::State& state) {
  const std::string graph = Graph();
  const Ort::Env environment(ORT_LOGGING_LEVEL_WARNING);
  Ort::SessionOptions options;
  options.SetIntraOpNumThreads(1);
  SideBySide(
      state, [&] { Load(); },
      [&] { const Ort::Session session(environment, graph.data(), graph.size(), options); });
}
BENCHMARK(BM_MirvaneLoadModel)->UseManualTime()->MinTime(2);

}  // namespace
}  // namespace talvo::nn
