// Metadata as files have them: complete, in part, wrong or nested without end.
#include "runtime/model_metadata.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include "models/test_models.h"
#include "runtime/json.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// Checks the steps from a model file to usable settings: the raw metadata text, its JSON, the
// struct filled from it and the provider that a name stands for. Some odd input falls back to a
// default and some is an error, and the tests fix which is which.
TEST(GetFileMetadata, ReturnsTheStoredTextAndItsEnd) {
  // The length of 17 counts the 16 characters of the JSON and the nul after them; without it
  // std::string would stop at the nul.
  EXPECT_EQ(GetFileMetadata(TestModel("values.hdf5")).value(), std::string("{\"Version\": \"1\"}\0", 17));
  EXPECT_EQ(GetFileMetadata(TestModel("plain.hdf5")).value(), "");
  EXPECT_EQ(GetFileMetadata(TestModel("absent.hdf5")).error(), ErrorCode::INTERNAL_ERROR);
  EXPECT_EQ(GetFileMetadata(TestModel("long_metadata.hdf5")).error(), ErrorCode::INTERNAL_ERROR);
}

TEST(ModelMetadata, TakesWhatIsThereAndDefaultsForTheRest) {
  const auto metadata = nlohmann::json::parse(R"({"InputSampleRate": 16000})").get<ModelMetadata>();
  EXPECT_EQ(metadata.InputSampleRate, 16000);
  EXPECT_EQ(metadata.OutputSampleRate, 8000);
  EXPECT_EQ(nlohmann::json(nullptr).get<ModelMetadata>().BufferSizeMilliSeconds, 100);
  for (const char* wrong : {"[]", R"({"DefaultNumThreads": "4"})", R"({"DefaultNumThreads": true})"})
    EXPECT_THROW(nlohmann::json::parse(wrong).get<ModelMetadata>(), nlohmann::json::type_error) << wrong;
}

TEST(ParseProvider, KnowsNamesInAnyCase) {
  EXPECT_EQ(parse_provider("cUdA"), ExecutionProvider::CUDA);
  EXPECT_EQ(parse_provider("OPENVINO"), ExecutionProvider::OPENVINO);
  // The leading space counts, as names aren't trimmed, and an unknown name means CPU rather than
  // an error.
  for (const char* unknown : {" CUDA", "GPU", ""}) EXPECT_EQ(parse_provider(unknown), ExecutionProvider::CPU);
}

TEST(ParseJson, EndsAtTheNulAndRefusesDeepNesting) {
  // The view has five characters, so the x after the nul is really passed in and would be a syntax
  // error if it were read.
  EXPECT_EQ(ParseJson(std::string_view("[1]\0x", 5)), nlohmann::json::array({1}));
  EXPECT_NO_THROW(ParseJson(std::string(64, '[') + std::string(64, ']')));
  // Well formed, but one level too deep: 64 pass and 65 don't.
  EXPECT_THROW(ParseJson(std::string(65, '[') + std::string(65, ']')), std::runtime_error);
  EXPECT_THROW(ParseJson(std::string(1'000'000, '[')), std::runtime_error);
}

}  // namespace
}  // namespace talvo::nn
