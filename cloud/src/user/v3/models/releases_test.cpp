// What a model takes from the releases of its version.
#include "user/v3/models/releases.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/files.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::ModelType;
using types::structs::ModelInfo;

// The first link must be passed over because types are compared whole, and the capital in "Linux"
// shows that case does not count. The version is made from the minimum, so that `skipped` tells
// which release was left out.
ModelRelease release_at(const std::string& url, const std::string& min_app_version = "2.0.1") {
  return {.version = "for " + min_app_version,
          .ml_model_key = "key",
          .download_links = {{"linux-x64", "https://cdn/other"}, {"Linux", url, 1, "digest"}},
          .min_app_version = text::Version::parse(min_app_version).value()};
}

struct Releases : testing::Test {
  // `is_local` false gives a model as model_variants makes it for a server: no download required.
  ModelInfo completed(std::vector<ModelRelease> releases, bool is_local = true) {
    ModelInfo model{.model_type = ModelType::AccentTranslation,
                    .is_download_required = is_local,
                    .source_accent = "of the group"};
    ModelReleasesResponse response;
    response.data.items = std::move(releases);
    // The operating system keeps its default, and the links of release_at count on platform_of
    // making "linux" of it.
    process_model_release(response, {.app_version = {2, 0, 1}}, files, model, skipped);
    return model;
  }

  // Declared before the members that are built from it, and therefore destroyed after them.
  const support::TemporaryDirectory directory;
  const std::filesystem::path packaged = directory.path() / "packaged";
  const std::filesystem::path dynamic = directory.path() / "dynamic";
  tasks::Runtime runtime;
  const model_service::ModelService files{
      runtime, {packaged, dynamic}, messaging::Sender(std::make_shared<messaging::Queue>())};
  std::vector<std::string> skipped;
};

// The SDK is 2.0.1, so 2.0.2 is too new. A beta of 2.0.1 sorts before 2.0.1 and fits, and the
// third release, which would fit too, is not reached.
TEST_F(Releases, GiveTheLinkOfTheFirstOneThatFitsThisSdk) {
  // The slash in the query and the fragment must not get into the file name, while the download
  // URL keeps both.
  const std::string url = "https://cdn/v/AT2.1.LATAM.US.OV.hdf5?signature=a/b#c";
  const ModelInfo model = completed(
      {release_at("https://cdn/new", "2.0.2"), release_at(url, "2.0.1-beta"), release_at("https://cdn/old")});
  EXPECT_THAT(skipped, testing::ElementsAre("for 2.0.2"));
  EXPECT_EQ(model.download_url, url);
  // The file is in neither folder, so its place is the dynamic one.
  EXPECT_EQ(model.destination_path, dynamic / "AT2.1.LATAM.US.OV.hdf5");
  EXPECT_EQ(model.expected_sha256, "digest");
  EXPECT_EQ(model.source_accent, "LATAM");
  EXPECT_TRUE(model.is_download_required && model.is_dynamic);
  // The release has a key as well, but a usable link rules it out.
  EXPECT_FALSE(model.ml_model_key);
}

TEST_F(Releases, AskForNoDownloadOfAFileThatIsThere) {
  // The name keeps its "%2F". Decoded, it would hold a slash and point into a folder.
  support::write_file(packaged / "a%2Fb.hdf5");
  ModelRelease release = release_at("https://cdn/a%2Fb.hdf5");
  release.params = {{"modelType", "STATIC"}};
  const ModelInfo model = completed({release});
  EXPECT_EQ(model.destination_path, packaged / "a%2Fb.hdf5");
  EXPECT_FALSE(model.is_download_required || model.is_dynamic);
  // No accents can be read from this file name, so the value from the settings stays.
  EXPECT_EQ(model.source_accent, "of the group");
}

TEST_F(Releases, CountAsWithoutALinkWhenItNamesNoFile) {
  support::write_file(dynamic / "x");
  // The names are, in turn, empty, ".", ".." and one with the ending ".tmp".
  for (const char* url : {"https://cdn/", "https://cdn/.", "https://cdn/..?x", "https://cdn/x.tmp"}) {
    const ModelInfo local = completed({release_at(url)});
    EXPECT_FALSE(local.download_url || local.destination_path || local.ml_model_key) << url;
    EXPECT_TRUE(local.is_download_required);
    // With the same release, a model on a server takes the key, because a refused link counts as
    // none.
    EXPECT_EQ(completed({release_at(url)}, false).ml_model_key, "key");
  }
}

}  // namespace
}  // namespace talvo_sdk::user::v3
