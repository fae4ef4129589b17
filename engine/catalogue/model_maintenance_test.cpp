// What choosing a model selects, and which downloads it deletes. Only the names of the files matter.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "catalogue/model_discovery.h"
#include "support/short_names.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Path = std::filesystem::path;

// Each file was modified later than the one before it.
void Write(const Path& directory, std::initializer_list<const char*> names) {
  std::filesystem::create_directories(directory);
  auto time = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
  for (const char* name : names) {
    std::ofstream(directory / (std::string(name) + ".OV.hdf5")) << name;
    std::filesystem::last_write_time(directory / (std::string(name) + ".OV.hdf5"),
                                     time += std::chrono::minutes(1));
  }
}

std::vector<std::string> Names(const Path& directory) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(directory))
    names.push_back(entry.path().stem().stem());
  std::ranges::sort(names);
  return names;
}

bool Choose(ModelDiscovery& catalogue, ModelType type, DeviceType side, const std::string& version,
            const Path& path = {}, ModelAccent accent_in = ModelAccent::BASE) {
  return catalogue.SelectModelByVersion(type, side, version, accent_in, ModelAccent::US, path);
}

class Maintenance : public testing::Test {
 protected:
  Maintenance() { Write(models_, {}); }

  const support::TemporaryDirectory directory_;
  const Path models_ = directory_.path() / "packaged", downloads_ = directory_.path() / "downloads";
  ModelDiscovery catalogue_{models_, "", downloads_};
};

TEST_F(Maintenance, SelectsTheFileOfThatVersionDirectionAndVariant) {
  Write(models_, {"OB-NC2.0", "OB-NC3.0.0", "IB-NC4.0", "OB-NC5.0", "SE-VI-G1.0", "SE-VI-N1.0",
                  "AT1.0.BASE.US", "AT1.0.LATAM.US"});
  catalogue_.FetchModels(true);
  std::filesystem::remove(models_ / "OB-NC5.0.OV.hdf5");
  EXPECT_TRUE(Choose(catalogue_, kNc, kMic, "2.0"));
  for (const char* version : {"2.0.0", "3.0", "4.0", "5.0"})
    EXPECT_FALSE(Choose(catalogue_, kNc, kMic, version)) << version;
  EXPECT_EQ(catalogue_.GetSelectedModelFile(kNc, kMic), "OB-NC2.0.OV.hdf5");

  for (const std::string name : {"SE-VI-G1.0.OV.hdf5", "SE-VI-N1.0.OV.hdf5"}) {
    EXPECT_TRUE(Choose(catalogue_, kSe, kMic, "1.0", Path("/VI-G") / name));
    EXPECT_EQ(catalogue_.GetSelectedModelFile(kSe, kMic), name);
  }
  EXPECT_TRUE(Choose(catalogue_, kAt, kMic, "1.0", {}, ModelAccent::LATAM));
  EXPECT_FALSE(Choose(catalogue_, kAt, kMic, "1.0", {}, ModelAccent::AFRME));
  EXPECT_EQ(catalogue_.GetSelectedModelFile(kAt, kMic), "AT1.0.LATAM.US.OV.hdf5");
  EXPECT_FALSE(Choose(catalogue_, ModelType::LanguageTranslation, kMic, "1.0"));
}

TEST_F(Maintenance, TakesNewFilesFromItsOwnDirectoriesOnly) {
  catalogue_.FetchModels(true);
  Write(downloads_, {"OB-NC1.0", "notes"});
  Write(directory_.path(), {"OB-NC2.0"});
  std::filesystem::create_symlink(directory_.path() / "OB-NC2.0.OV.hdf5", downloads_ / "OB-NC3.0.OV.hdf5");
  EXPECT_TRUE(catalogue_.ApplyRequestedModel(kNc, kMic, downloads_ / "OB-NC1.0.OV.hdf5"));
  for (const char* name : {"OB-NC1.0", "notes", "../OB-NC2.0", "OB-NC3.0", "OB-NC4.0"})
    EXPECT_FALSE(catalogue_.ApplyRequestedModel(kNc, kMic, (downloads_ / name) += ".OV.hdf5")) << name;
  EXPECT_EQ(catalogue_.GetSelectedModelFile(kNc, kMic), "OB-NC1.0.OV.hdf5");
  EXPECT_EQ(catalogue_.GetModelCount(), 1);
}

TEST_F(Maintenance, RegistersARemoteModelOnlyWithItsKey) {
  const auto enter = [&](const std::string& key) {
    return catalogue_.RegisterRemoteModel(kAt, kSpeaker, "1.2", key, true, ModelAccent::LATAM,
                                          ModelAccent::UK);
  };
  EXPECT_FALSE(enter(""));
  EXPECT_FALSE(catalogue_.GetSelectedModel(kAt, kSpeaker));
  EXPECT_TRUE(enter("accent"));
  const ModelParams model = catalogue_.GetSelectedModel(kAt, kSpeaker).value();
  EXPECT_EQ(model.file_name, "remote:1.2");
  EXPECT_EQ(model.ml_model_key, "accent");
  EXPECT_TRUE(model.dynamic);
}

TEST_F(Maintenance, KeepsTheLatestDownloadsAndTheChosenOne) {
  Write(models_, {"OB-NC0.1"});
  Write(downloads_, {"IB-NC1.0", "OB-NC1.0", "OB-NC1.4", "OB-NC1.1", "OB-NC1.2", "OB-NC1.3"});
  catalogue_.FetchModels(true);
  ASSERT_TRUE(Choose(catalogue_, kNc, kMic, "1.0"));
  EXPECT_THAT(Names(downloads_), ElementsAre("IB-NC1.0", "OB-NC1.0", "OB-NC1.1", "OB-NC1.2", "OB-NC1.3"));
  EXPECT_FALSE(catalogue_.FindModelByFile("OB-NC1.4.OV.hdf5"));

  catalogue_.SetKeepLastN(-1);
  ASSERT_TRUE(Choose(catalogue_, kNc, kMic, "0.1"));
  EXPECT_EQ(Names(downloads_).size(), 5);

  catalogue_.SetKeepLastN(0);
  ASSERT_TRUE(catalogue_.ApplyRequestedModel(kNc, kMic, downloads_ / "OB-NC1.1.OV.hdf5"));
  EXPECT_THAT(Names(downloads_), ElementsAre("IB-NC1.0", "OB-NC1.1"));
  EXPECT_THAT(Names(models_), ElementsAre("OB-NC0.1"));
}

TEST_F(Maintenance, KeepsWhatTheOtherDirectionUses) {
  Write(downloads_, {"SE1.0", "SE2.0", "SE3.0"});
  catalogue_.FetchModels(true);
  ASSERT_TRUE(Choose(catalogue_, kSe, kSpeaker, "1.0"));
  catalogue_.SetKeepLastN(0);
  ASSERT_TRUE(Choose(catalogue_, kSe, kMic, "3.0"));
  EXPECT_THAT(Names(downloads_), ElementsAre("SE1.0", "SE3.0"));
  EXPECT_EQ(catalogue_.GetModelCount(), 4) << "each file has an entry per direction";
}

TEST_F(Maintenance, TellsADownloadFromThePackagedFileOfItsName) {
  Write(models_, {"OB-NC1.0", "OB-NC2.0"});
  Write(downloads_, {"OB-NC1.0"});
  catalogue_.FetchModels(true);
  catalogue_.SetKeepLastN(1);
  ASSERT_TRUE(Choose(catalogue_, kNc, kMic, "2.0"));
  EXPECT_THAT(Names(downloads_), ElementsAre("OB-NC1.0"));

  catalogue_.SetKeepLastN(0);
  ASSERT_TRUE(Choose(catalogue_, kNc, kMic, "2.0"));
  EXPECT_THAT(Names(downloads_), IsEmpty());
  EXPECT_TRUE(Choose(catalogue_, kNc, kMic, "1.0"));
}

TEST_F(Maintenance, DeletesNothingWhenBothDirectoriesAreOne) {
  Write(models_, {"OB-NC1.0", "OB-NC2.0"});
  ModelDiscovery catalogue(models_, "", models_ / ".");
  catalogue.FetchModels(true);
  catalogue.SetKeepLastN(0);
  ASSERT_TRUE(Choose(catalogue, kNc, kMic, "2.0"));
  EXPECT_THAT(Names(models_), ElementsAre("OB-NC1.0", "OB-NC2.0"));
}

}  // namespace
}  // namespace talvo
