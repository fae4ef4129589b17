// Loading model files, as every kind of model does it; here the voice converter.
#include <memory>

#include <gtest/gtest.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"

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

TEST(Load, ReplacesTheModelEvenWhenItFails) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("copy.hdf5"), "a").ok());
  EXPECT_FALSE(voice->LoadUnifiedModel(TestModel("copy.hdf5"), "c").ok());
  EXPECT_EQ(voice->GetInputFrequency().error(), ErrorCode::MODEL_NOT_LOADED);
}

}  // namespace
}  // namespace talvo::nn
