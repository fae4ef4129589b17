// Loads damaged model files for as long as it is told to:
//
//   ./dev build asan && build/asan/bin/fuzz_models 600 2>fuzz.log     # ten minutes
//
// It takes the generator's example files, changes some bytes, loads each into every kind of model and gives
// it something to work on. Whatever the library answers is fine, as long as it answers. When it crashes,
// takes too long or too much memory, the program ends there and leaves the file behind.
//
// About one damaged file in 50,000 gets HDF5 1.10 itself into an endless loop or a division by zero, so look
// first where it ended.
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iostream>
#include <iterator>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include <hdf5.h>
#include <sys/resource.h>
#include <unistd.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"
#include "support/damaged_hdf5.h"

namespace talvo::nn {
namespace {

constexpr std::uintmax_t kLargestExample = 100'000;  // larger ones are slow and have nothing new
constexpr unsigned kPatience = 30;                   // seconds for one file

std::vector<std::string> ReadExamples() {
  std::vector<std::string> examples;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(test::TestModel(""))) {
    if (entry.path().extension() != ".hdf5" || entry.file_size() > kLargestExample) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    examples.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
  }
  return examples;
}

void Damage(std::string& file, std::mt19937& random) {
  const auto below = [&](std::size_t end) {
    return std::uniform_int_distribution<std::size_t>(0, end - 1)(random);
  };
  for (std::size_t changes = 1 + below(8); changes > 0; --changes) {
    char& byte = file[below(file.size())];
    switch (below(3)) {
      case 0:
        byte = static_cast<char>(byte ^ (1 << below(8)));
        break;
      case 1:
        byte = static_cast<char>(below(256));
        break;
      case 2:
        byte = static_cast<char>(below(2) == 0 ? 0x00 : 0xff);
        break;
    }
  }
  if (below(16) == 0) file.resize(below(file.size()) + 1);
}

template <typename Model>
bool LoadAndUse(Model* (*create)(), const std::string& path, const std::function<void(Model&)>& use) {
  const std::unique_ptr<Model> model(create());
  if (!model->LoadUnifiedModel(path, "").ok()) return false;
  try {
    use(*model);
  } catch (const std::exception&) {  // some operations may throw
  }
  return true;
}

bool TryEveryModel(const std::string& path) {
  const std::vector<float> sound(320, 0.5f);
  bool loaded = LoadAndUse<IVoiceConverter>(MirvaneVoiceConverter_Create, path, [&](auto& voice) {
    for (int i = 0; i < 2; ++i) {
      std::vector<float> block = sound;
      voice.ProcessSamples(block);
    }
  });
  loaded |= LoadAndUse<ISpeakerEmbeddingExtractor>(
      MirvaneSpeakerEmbeddingExtractor_Create, path,
      [&](auto& extractor) { extractor.ExtractSpeakerEmbeddingInfo(sound); });
  loaded |= LoadAndUse<IVadProcessor>(MirvaneVadProcessor_Create, path,
                                      [&](auto& vad) { vad.ProcessAudio(sound, true); });
  loaded |= LoadAndUse<ISTT>(MirvaneSTT_Create, path, [&](auto& stt) { stt.Transcribe(sound); });
  loaded |= LoadAndUse<IEOC>(MirvaneEOC_Create, path, [&](auto& eoc) { eoc.Evaluate({}, {"bye"}, {}); });
  return loaded;
}

int Run(std::chrono::seconds duration) {
  H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);  // HDF5 would tell every failure at length
  const std::vector<std::string> examples = ReadExamples();
  const std::string path =
      std::filesystem::temp_directory_path() / ("fuzz_models-" + std::to_string(getpid()) + ".hdf5");
  std::mt19937 random(std::random_device{}());
  std::cout << "the current file is " << path << std::endl;
  int files = 0;
  int loaded = 0;
  for (const auto end = std::chrono::steady_clock::now() + duration; std::chrono::steady_clock::now() < end;
       ++files) {
    std::string file = examples[random() % examples.size()];
    Damage(file, random);
    std::ofstream(path, std::ios::binary) << file;
    alarm(kPatience);
    loaded += TryEveryModel(path);
  }
  std::filesystem::remove(path);
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  std::cout << files << " damaged files, " << loaded << " of them loaded all the same; at most "
            << usage.ru_maxrss / 1024 << " MB" << std::endl;
  return 0;
}

}  // namespace
}  // namespace talvo::nn

int main(int argc, char** argv) {
  return talvo::nn::Run(std::chrono::seconds(argc > 1 ? std::stoi(argv[1]) : 60));
}
