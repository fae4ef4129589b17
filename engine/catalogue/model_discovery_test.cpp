// Which model the catalogue chooses, from files that are there, gone, downloaded or broken. Only names matter
// to most of these tests; their files are empty.
#include "catalogue/model_discovery.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "models/test_models.h"
#include "support/engine_log.h"
#include "support/short_names.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Optional;

std::string Best(const ModelDiscovery& catalogue, ModelType type, DeviceType side,
                 ModelAccent accent_in = ModelAccent::BASE, ModelAccent accent_out = ModelAccent::US) {
  const auto model = catalogue.GetBestModel(type, side, accent_in, accent_out);
  return model ? model->file_name : "";
}

class Catalogue : public testing::Test {
 protected:
  void Write(const std::filesystem::path& directory, std::initializer_list<const char*> names) {
    std::filesystem::create_directories(directory);
    for (const char* name : names) std::ofstream(directory / name) << name;
  }

  const support::TemporaryDirectory directory_;
  const std::filesystem::path models_ = directory_.path() / "packaged",
                              downloads_ = directory_.path() / "downloads";
};

TEST_F(Catalogue, GivesTheNewestModelThatFits) {
  Write(models_, {"OB-NC1.9.ONNX.hdf5", "OB-NC1.10.ONNX.hdf5", "IB-NC2.0.ONNX.hdf5", "AT1.0.BASE.US.OV.hdf5",
                  "AT1.0.BASE.US.ONNX.hdf5", "AT0.9.LATAM.UK.OV.hdf5", "SE-ST1.0.OV.hdf5", "STT1.0.OV.hdf5",
                  "STT1.0.1.ONNX.hdf5", "notes.txt", "unknown.hdf5"});
  std::filesystem::create_directory(models_ / "EOC1.0.OV.hdf5");
  ModelDiscovery catalogue(models_);
  ASSERT_TRUE(catalogue.FetchModels(true));
  EXPECT_EQ(catalogue.GetModelCount(), 9);
  EXPECT_EQ(Best(catalogue, kNc, kMic), "OB-NC1.10.ONNX.hdf5");
  EXPECT_EQ(Best(catalogue, kNc, kSpeaker), "IB-NC2.0.ONNX.hdf5");
  EXPECT_EQ(Best(catalogue, kAt, kMic), "AT1.0.BASE.US.OV.hdf5");
  EXPECT_EQ(Best(catalogue, kAt, kMic, ModelAccent::LATAM, ModelAccent::UK), "AT0.9.LATAM.UK.OV.hdf5");
  EXPECT_EQ(Best(catalogue, kStt, kMic), "STT1.0.1.ONNX.hdf5");
  EXPECT_EQ(Best(catalogue, ModelType::EOC, kMic), "");
  EXPECT_EQ(Best(catalogue, ModelType::LanguageTranslation, kMic), "");
  // Nothing fits: the newest of the product.
  EXPECT_EQ(Best(catalogue, kSe, kMic), "SE-ST1.0.OV.hdf5");
  EXPECT_EQ(Best(catalogue, kAt, kSpeaker), "AT1.0.BASE.US.OV.hdf5");
  EXPECT_EQ(Best(catalogue, kAt, kMic, ModelAccent::AFRME, ModelAccent::UK), "AT1.0.BASE.US.OV.hdf5");
  // Files may go at any time.
  std::filesystem::remove(models_ / "OB-NC1.10.ONNX.hdf5");
  EXPECT_EQ(Best(catalogue, kNc, kMic), "OB-NC1.9.ONNX.hdf5");
  std::filesystem::remove(models_ / "SE-ST1.0.OV.hdf5");
  EXPECT_EQ(Best(catalogue, kSe, kMic), "");
}

TEST_F(Catalogue, KnowsWhatIsInAFile) {
  ModelDiscovery catalogue(test::TestModel(""));
  ASSERT_TRUE(catalogue.FetchModels(true));
  EXPECT_EQ(Best(catalogue, kAt, kSpeaker), "AT2.0.AFRME.US.ONNX.hdf5")
      << "for any voice, whatever its accent";
  EXPECT_EQ(catalogue.GetAvailableModels(kAt).size(), 3);
  const auto key = [&](ModelType type, VoiceType voice, const std::string& preferred) {
    const auto model = catalogue.GetBestModel(type, kMic, ModelAccent::BASE, ModelAccent::US);
    return catalogue.ResolveEffectiveKey(type, *model, voice, preferred);
  };
  EXPECT_THAT(catalogue.GetAvailableModels(kAt).front().model_keys, ElementsAre("a", "b"));
  EXPECT_THAT(key(kAt, VoiceType::Masculine, "Feminine"), Optional(std::string("Feminine")));
  EXPECT_THAT(key(kAt, VoiceType::Feminine, "absent"), Optional(std::string("Feminine")));
  EXPECT_THAT(key(kAt, VoiceType::Unknown, "absent"), Optional(std::string("Masculine")));
  EXPECT_THAT(key(kSe, VoiceType::Masculine, "absent"), Optional(std::string("snc_model")));
  EXPECT_EQ(key(kNc, VoiceType::Masculine, "snc_model"), std::nullopt)
      << "its list of models isn't an object";
  EXPECT_THAT(catalogue.GetAvailableModels(kStt).front().model_keys, IsEmpty());
}

TEST_F(Catalogue, SelectsTheBestModelsOrKeepsTheSelection) {
  Write(models_, {"OB-NC1.0.OV.hdf5", "IB-NC1.0.OV.hdf5", "AT1.0.BASE.US.OV.hdf5"});
  ModelDiscovery catalogue(models_, "", downloads_);
  ASSERT_TRUE(catalogue.FetchModels(false));
  Write(downloads_, {"OB-NC2.0.OV.hdf5"});
  ASSERT_TRUE(catalogue.FetchModels(true));
  EXPECT_EQ(Best(catalogue, kNc, kMic), "OB-NC2.0.OV.hdf5");
  EXPECT_FALSE(catalogue.FindModelByFile("OB-NC2.0.OV.hdf5")->packaged);
  EXPECT_EQ(catalogue.GetSelectedModelFile(kNc, kMic), "OB-NC1.0.OV.hdf5");
  const PackagedModels files = catalogue.GetPackagedModels();
  EXPECT_EQ(files.GetModelFileName(kNc, kSpeaker), "IB-NC1.0.OV.hdf5");
  EXPECT_EQ(files.GetModelFileName(ModelType::LanguageTranslation, kSpeaker), "AT1.0.BASE.US.OV.hdf5");
  EXPECT_EQ(files.GetModelFileName(kSe, kMic) + files.GetModelFileName(kStt, kMic), "");

  EXPECT_TRUE(catalogue.RemoveSelectedModel(kAt, kMic));
  EXPECT_FALSE(catalogue.RemoveSelectedModel(kAt, kMic));
  EXPECT_FALSE(catalogue.GetSelectedModel(kAt, kMic));
  EXPECT_TRUE(catalogue.GetSelectedModel(kAt, kMic, /*selection_applies=*/false))
      << "selections don't apply: the newest";
}

TEST_F(Catalogue, IsEmptyWithoutModels) {
  const auto fetch = [](const std::string& models, const std::string& downloads) {
    ModelDiscovery catalogue(models, "", downloads);
    return catalogue.FetchModels(true);
  };
  Write(downloads_, {"OB-NC1.0.OV.hdf5"});
  EXPECT_FALSE(fetch("", downloads_));
  EXPECT_FALSE(fetch(models_, downloads_)) << "the directory of packaged models must exist";
  EXPECT_FALSE(fetch(downloads_ / "OB-NC1.0.OV.hdf5", downloads_));
  Write(models_, {"notes.txt"});
  EXPECT_FALSE(fetch(models_, ""));
  EXPECT_TRUE(fetch(models_, downloads_));
}

TEST_F(Catalogue, LogsWhyADirectoryGivesNoModels) {
  Write(models_, {"notes.txt"});
  std::filesystem::create_symlink("circle", models_ / "circle");
  const struct {
    const char* models;
    const char* downloads;
    const char* line;
  } cases[] = {
      {"absent", "absent", "absent' does not exist"},
      {"notes.txt", "absent", "notes.txt' is not a directory"},
      {"circle", "absent", "error: ModelDiscovery::IsDirectoryValid: Error checking directory"},
      {".", "notes.txt", "error: ModelDiscovery::ScanDynamicModelsDirectory error: "},
  };
  for (const auto& [models, downloads, line] : cases) {
    const support::EngineLog log;
    EXPECT_FALSE(ModelDiscovery(models_ / models, "", models_ / downloads).FetchModels(true));
    EXPECT_THAT(log.Text(), HasSubstr(line));
  }
}

TEST_F(Catalogue, UsesOverridesFromItsConfiguration) {
  Write(models_, {"OB-NC1.0.OV.hdf5", "STT1.0.OV.hdf5"});
  std::ofstream(directory_.path() / "model_config.json") << R"({"model_configs": [
      {"masculine": "other", "provider": "ONNX"}, {"model_type": "STT", "masculine": "other"}]})";
  ModelDiscovery catalogue(models_, directory_.path());
  catalogue.FetchModels(false);
  EXPECT_EQ(catalogue.GetSelectedModel(kNc, kMic)->masculine_key, "other");
  EXPECT_EQ(catalogue.GetSelectedModel(kNc, kMic)->provider, Provider::ONNX);
  EXPECT_EQ(catalogue.GetSelectedModel(kStt, kMic)->masculine_key, "snc_model") << "for voices only";
}

}  // namespace
}  // namespace talvo
