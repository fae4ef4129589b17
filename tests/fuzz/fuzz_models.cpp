// Loads damaged model files for as long as it is told to:
//
//   ./dev build asan && build/asan/bin/fuzz_models 600 2>fuzz.log     # ten minutes
//   build/asan/bin/fuzz_models 600 1234 2>fuzz.log                    # the same files again, by their seed
//
// It takes the generator's example files, changes a few bytes and numbers, mostly of the structure that HDF5
// follows, loads each into every kind of model and gives it something to work on. Whatever the library
// answers is fine, as long as it answers. When it crashes, takes too long or too much memory, or leaves the
// file open, the program ends there and leaves the file behind.
//
// Whoever damages a file on purpose makes its checksums fit, so in this program nearly all of them do. A file
// that was left behind may therefore be refused elsewhere: repeat the run by its seed.
//
// Look first where it ended. In HDF5 itself? Then mirvane/h5_check or mirvane/runtime/h5_chunks.h lets
// something pass: refuse it there, and add the damage to mirvane/runtime/test_models.py.
#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iostream>
#include <iterator>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

#include <hdf5.h>
#include <sys/resource.h>
#include <unistd.h>

#include "h5_check/checksum.h"
#include "mirvane/mirvane.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

constexpr std::uintmax_t kLargestExample = 100'000;  // larger ones are slow and have nothing new
constexpr unsigned kPatience = 30;                   // seconds for one file

// The checksum that doesn't fit, counted from here on.
std::size_t next_wrong_checksum = 0;

struct Example {
  std::string file;
  std::vector<std::size_t> numbers;  // the places of those that belong to the structure
  std::vector<std::pair<std::size_t, std::size_t>> summed;  // start and end of what our own check sums up
};

std::uint64_t NumberAt(const std::string& file, std::size_t place) {
  std::uint64_t number = 0;
  std::memcpy(&number, &file[place], sizeof number);
  return number;
}

// Where an example's own structure is: HDF5 writes addresses and sizes as numbers of eight bytes, and these
// are less than the size of the file. Networks and texts have hardly a run of zeros.
std::vector<std::size_t> FindNumbers(const std::string& file) {
  std::vector<std::size_t> places;
  for (std::size_t place = 0; place + sizeof(std::uint64_t) <= file.size(); ++place) {
    const std::uint64_t number = NumberAt(file, place);
    if (number != 0 && number < file.size()) places.push_back(place);
  }
  return places;
}

std::uint32_t SumOf(const std::string& file, std::size_t start, std::size_t end) {
  return h5::Checksum(std::string_view(file).substr(start, end - start));
}

// The continuations of objects; each ends where its checksum stands.
std::vector<std::pair<std::size_t, std::size_t>> FindSummed(const std::string& file) {
  std::vector<std::pair<std::size_t, std::size_t>> summed;
  for (std::size_t start = 0; (start = file.find("OCHK", start)) != std::string::npos; ++start) {
    for (std::size_t end = start; end + sizeof(std::uint64_t) <= file.size(); ++end) {
      if (static_cast<std::uint32_t>(NumberAt(file, end)) != SumOf(file, start, end)) continue;
      summed.emplace_back(start, end);
      break;
    }
  }
  return summed;
}

// The blocks of a heap have their checksums compared in another way, but only if its header asks for it.
void DropHeapChecksums(std::string& file) {
  for (std::size_t heap = 0; (heap = file.find("FRHP", heap)) != std::string::npos; ++heap)
    file[heap + 9] &= ~0x02;
}

std::vector<Example> ReadExamples() {
  std::set<std::filesystem::path> paths;  // in the same order each time, so that a seed gives the same files
  for (const auto& entry : std::filesystem::recursive_directory_iterator(test::TestModel("")))
    if (entry.path().extension() == ".hdf5" && entry.file_size() <= kLargestExample)
      paths.insert(entry.path());
  std::vector<Example> examples;
  for (const auto& path : paths) {
    std::ifstream stream(path, std::ios::binary);
    std::string file(std::istreambuf_iterator<char>(stream), {});
    DropHeapChecksums(file);
    examples.push_back({file, FindNumbers(file), FindSummed(file)});
  }
  return examples;
}

class Vandal {
 public:
  explicit Vandal(std::uint32_t seed) : random_(seed) {}

  std::string Damaged(const Example& example) {
    std::string file = example.file;
    // Mostly one: what is damaged in many places is refused at the first.
    for (std::size_t changes = 1 + Below(1 + Below(4)); changes > 0; --changes) {
      const std::size_t place = example.numbers[Below(example.numbers.size())];
      if (Below(2) == 0) {
        ChangeNumber(file, place, example);
      } else {
        ChangeByte(file[Below(8) == 0 ? Below(file.size()) : std::min(place + Below(16), file.size() - 1)]);
      }
    }
    for (const auto& [start, end] : example.summed) {
      const std::uint32_t sum = SumOf(file, start, end);
      std::memcpy(&file[end], &sum, sizeof sum);
    }
    if (Below(32) == 0) file.resize(Below(file.size()) + 1);
    return file;
  }

  std::size_t Below(std::size_t end) { return random_() % end; }

 private:
  // Another number of the file leads to the wrong structure, or back to where the reader came from.
  void ChangeNumber(std::string& file, std::size_t place, const Example& example) {
    std::uint64_t number = NumberAt(file, place);
    switch (Below(4)) {
      case 0:
      case 1:
        number = NumberAt(example.file, example.numbers[Below(example.numbers.size())]);
        break;
      case 2:
        number += Below(64) - 32;
        break;
      case 3:
        number = std::uint64_t{1} << Below(64);
        break;
    }
    std::memcpy(&file[place], &number, sizeof number);
  }

  void ChangeByte(char& byte) {
    switch (Below(3)) {
      case 0:
        byte = static_cast<char>(byte ^ (1 << Below(8)));
        break;
      case 1:
        byte = static_cast<char>(Below(256));
        break;
      case 2:
        byte = static_cast<char>(Below(2) == 0 ? 0x00 : 0xff);
        break;
    }
  }

  std::mt19937 random_;
};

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
  loaded |= LoadAndUse<IPIIRedaction>(MirvanePIIRedaction_Create, path, [&](auto& pii) {
    pii.Redact("J as in Juliet, John [<DEL>] born 5 March 1990, 5551234");
  });
  return loaded;
}

int Run(std::chrono::seconds duration, std::uint32_t seed) {
  H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);  // HDF5 would tell every failure at length
  const std::vector<Example> examples = ReadExamples();
  const std::string path =
      std::filesystem::temp_directory_path() / ("fuzz_models-" + std::to_string(getpid()) + ".hdf5");
  Vandal vandal(seed);
  std::cout << "seed " << seed << ", the current file is " << path << std::endl;
  int files = 0;
  int loaded = 0;
  for (const auto end = std::chrono::steady_clock::now() + duration; std::chrono::steady_clock::now() < end;
       ++files) {
    std::ofstream(path, std::ios::binary) << vandal.Damaged(examples[vandal.Below(examples.size())]);
    next_wrong_checksum = vandal.Below(1000);
    alarm(kPatience);
    loaded += TryEveryModel(path);
    // What HDF5 couldn't close makes it crash when the host ends.
    if (H5Fget_obj_count(H5F_OBJ_ALL, H5F_OBJ_ALL) != 0) std::abort();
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

// Takes the place of the function with which HDF5 gets the two numbers that it compares.
extern "C" __attribute__((visibility("default"), used)) herr_t H5F_get_checksums(  // NOLINT
    const std::uint8_t*, std::size_t, std::uint32_t* stored, std::uint32_t* computed) {
  if (stored) *stored = 0;
  if (computed) *computed = talvo::nn::next_wrong_checksum-- == 0 ? 1 : 0;
  return 0;
}

// HDF5 loses a few bytes when it refuses a file itself. AddressSanitizer looks for this name when it ends.
extern "C" __attribute__((visibility("default"), used)) const char* __lsan_default_suppressions() {  // NOLINT
  return "leak:libhdf5";
}

int main(int argc, char** argv) {
  return talvo::nn::Run(std::chrono::seconds(argc > 1 ? std::stoi(argv[1]) : 60),
                        argc > 2 ? static_cast<std::uint32_t>(std::stoul(argv[2])) : std::random_device{}());
}
