// Loading model files, as every kind of model does it; here the voice converter.
#include <filesystem>
#include <fstream>
#include <memory>

#include <gtest/gtest.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"
#include "support/temporary_directory.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// The name of the error, or "loaded".
std::string Load(const std::string& file, const std::string& key) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  const Result<void> loaded = voice->LoadUnifiedModel(TestModel(file), key);
  std::vector<float> block{1};
  // A failed load leaves no model.
  EXPECT_EQ(loaded.ok(), voice->GetInputFrequency().ok()) << file << " " << key;
  return loaded.ok() ? "loaded" : std::string(to_string(loaded.error()));
}

TEST(Load, FindsTheModelOrTellsWhyNot) {
  struct {
    const char *file, *key, *result;
  } const cases[] = {
      {"copy.hdf5", "a", "loaded"},
      {"copy.hdf5", "", "MODEL_KEY_REQUIRED"},
      {"copy.hdf5", "c", "MODEL_KEY_NOT_FOUND"},
      {"one.hdf5", "", "loaded"},
      {"no_models.hdf5", "any", "loaded"},
      {"absent.hdf5", "", "INTERNAL_ERROR"},
      {"bad_metadata.hdf5", "a", "INVALID_METADATA"},
      {"deep_metadata.hdf5", "a", "INVALID_METADATA"},
      {"list_metadata.hdf5", "a", "loaded"},
      {"broken.hdf5", "no_rate", "INTERNAL_ERROR"},
      {"broken.hdf5", "bad_mapping", "INTERNAL_ERROR"},
      {"broken.hdf5", "no_graph", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "no_type", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "empty_type", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "unknown_type", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "placeholder", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "input_stage", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "endless", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "bad_dimension", "MODEL_LOAD_FAILED"},
      {"broken.hdf5", "dataset_in_sequence", "MODEL_LOAD_FAILED"},
  };
  for (const auto& [file, key, result] : cases) EXPECT_EQ(Load(file, key), result) << file << " " << key;
}

// ONNX Runtime refuses some of these by itself, with the same code; the log tells that it never saw them.
TEST(Load, RefusesNetworksThatFetchValuesFromElsewhere) {
  for (const char* key : {"weights", "constant", "branch", "memory"}) {
    testing::internal::CaptureStderr();
    const std::string result = Load("fetching.hdf5", key);
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(result, "MODEL_LOAD_FAILED") << key;
    EXPECT_NE(log.find("the network keeps values outside itself"), std::string::npos) << key;
  }
}

// Standard error belongs to the host. Our log goes there too, but no stack of HDF5's own.
TEST(Load, TellsFailuresInOurOwnWords) {
  testing::internal::CaptureStderr();
  Load("absent.hdf5", "");
  Load("broken.hdf5", "no_graph");
  EXPECT_EQ(testing::internal::GetCapturedStderr().find("HDF5-DIAG"), std::string::npos);
}

TEST(Load, ReplacesTheModelEvenWhenItFails) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("copy.hdf5"), "a").ok());
  EXPECT_FALSE(voice->LoadUnifiedModel(TestModel("copy.hdf5"), "c").ok());
  EXPECT_EQ(voice->GetInputFrequency().error(), ErrorCode::MODEL_NOT_LOADED);
}

// Whatever byte is damaged, there is an answer.
TEST(Load, SurvivesDamagedFiles) {
  const support::TemporaryDirectory directory;
  const std::string path = directory.path() / "damaged.hdf5";
  std::filesystem::copy(TestModel("one.hdf5"), path);
  std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
  std::string bytes(std::filesystem::file_size(path), '\0');
  file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  const auto write = [&](std::size_t place, char byte) {
    file.seekp(static_cast<std::streamoff>(place)).put(byte).flush();
  };
  int loaded = 0;
  for (std::size_t place = 0; place < bytes.size(); ++place) {
    if (bytes[place] == 0) continue;  // nearly all of those are padding
    write(place, static_cast<char>(~bytes[place]));
    const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
    loaded += voice->LoadUnifiedModel(path, "").ok();
    write(place, bytes[place]);
  }
  EXPECT_GT(loaded, 0);  // some bytes don't matter
}

}  // namespace
}  // namespace talvo::nn
