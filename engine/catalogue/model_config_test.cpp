// Overrides from documents that are right, half right and wrong.
#include "catalogue/model_config.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "support/engine_log.h"
#include "support/short_names.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using testing::FieldsAre;
using testing::HasSubstr;
using testing::Optional;

std::string Document(const std::string& entries) {
  return R"({"model_configs": [)" + entries + "]}";
}

TEST(ModelConfigTable, ReadsEntriesWithTheirDefaults) {
  ModelConfigTable table;
  table.ApplyModelConfigOverrides(Document(R"(
      {"model_type": "SpeechEnhancement", "masculine": "replaced by the next"},
      {"model_type": "SpeechEnhancement", "feminine": "f", "num_threads": 2, "speaker_id": 7, "provider": "ONNX"},
      {"model_type": "AccentTranslation", "masculine": "k1", "feminine": null, "num_threads": null, "more": 1},
      {"model_type": "STT", "provider": "onnx"},
      {"model_type": "Accent"},
      "no object")"));
  EXPECT_THAT(table.GetModelConfigOverrides(ModelType::SpeechEnhancement),
              Optional(FieldsAre(ModelType::SpeechEnhancement, "", "f", Provider::ONNX, 2, 7)));
  EXPECT_THAT(table.GetModelConfigOverrides(kAt), Optional(FieldsAre(kAt, "k1", "", Provider::OV, 1, -1)));
  EXPECT_EQ(table.GetModelConfigOverrides(ModelType::STT)->provider, Provider::OV);
  EXPECT_TRUE(table.GetModelConfigOverrides(ModelType::Unknown));
  EXPECT_TRUE(table.GetModelConfigOverrides(kNc)) << "an entry without a type";
  EXPECT_FALSE(table.GetModelConfigOverrides(ModelType::PII));
}

TEST(ModelConfigTable, KeepsOnlyWhatCameBeforeAFault) {
  const support::EngineLog log;
  ModelConfigTable table;
  const auto apply = [&](const std::string& text) {
    table.ApplyModelConfigOverrides(text);
    return std::pair(table.GetModelConfigOverrides(kAt).has_value(),
                     table.GetModelConfigOverrides(kNc).has_value());
  };
  const std::string good = R"({"model_type": "AccentTranslation"}, )";
  EXPECT_EQ(apply(Document(good + "{}")), std::pair(true, true));
  EXPECT_EQ(apply("{"), std::pair(true, true)) << "not even JSON: the table stays";
  for (const char* fault : {R"({"speaker_id": "7"})", R"({"speaker_id": true})", R"({"masculine": 1})",
                            R"({"provider": null})"}) {
    EXPECT_EQ(apply(Document(good + fault)), std::pair(true, false)) << fault;
  }
  EXPECT_THAT(log.Text(), HasSubstr("error: ApplyModelConfigOverrides: Error parsing model config JSON: "));
  for (const char* shape : {"[]", "{}", R"({"model_configs": {}})"}) {
    apply(Document("{}"));
    EXPECT_EQ(apply(shape), std::pair(false, false)) << shape;
  }
}

TEST(ModelConfigTable, IsReadFromAFile) {
  const support::TemporaryDirectory directory;
  const std::string path = directory.path() / "model_config.json";
  ModelConfigTable table;
  table.LoadModelConfigs(path);
  EXPECT_FALSE(table.GetModelConfigOverrides(kNc));
  std::ofstream(path) << Document("{}");
  table.LoadModelConfigs(path);
  EXPECT_TRUE(table.GetModelConfigOverrides(kNc));
  std::ofstream(path) << "{";
  table.LoadModelConfigs(path);
}

}  // namespace
}  // namespace talvo
