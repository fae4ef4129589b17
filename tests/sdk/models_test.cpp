// The group chooses models, and the SDK follows: from the account service to the files and to the host.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fmt/format.h>

#include <filesystem>
#include <string>
#include <vector>

#include "host.h"
#include "support/files.h"
#include "support/received.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

constexpr auto kNc = ModelType::NoiseCancellation;

// The version is part of the name: "3.0" gives OB-NC3.0.ONNX.hdf5. Packaged files and downloads
// are named alike, so a test can tell them apart only by version and directory.
std::string FileName(const std::string& version) {
  return "OB-NC" + version + ".ONNX.hdf5";
}

class ModelsTest : public testing::Test {
 protected:
  // Two versions are packaged, with the same content under different names. Without a choice by
  // the group, the SDK takes 2.0. The callback writes to the fixture, so an SDK must be gone
  // before the fixture is; the tests keep theirs in local variables.
  ModelsTest() {
    host_.params.models_dir = host_.directory.path() / "packaged";
    host_.params.dyn_models_dir = host_.directory.path() / "downloaded";
    for (const char* version : {"1.0", "2.0"})
      support::write_file(host_.params.models_dir + "/" + FileName(version), model_);
    host_.params.events.model_ready_notify = [this](const std::vector<ModelReadyStatus>& models) {
      for (const ModelReadyStatus& model : models) {
        EXPECT_TRUE(model.model_type == kNc && model.is_outbound && !model.is_remote);
        statuses_.Add(model.model_version + (model.is_ready ? " ready" : " not ready"));
      }
    };
  }

  // The next login or heartbeat tells.
  void Choose(const std::string& version) {
    host_.account.settings["ncConfiguration"]["outboundModelVersion"] = version;
    // The day goes up with each choice, 01 and then 02, so that no two choices carry the same
    // time. It has one digit to fill, which is enough for nine choices in a test.
    host_.account.settings["lastUpdatedAt"] = fmt::format("2025-02-0{}T00:00:00Z", ++changes_);
    host_.account.releases[version] = {FileName(version), model_};
    // Comes last, so that the server gets the settings and the release together.
    host_.account.serve(host_.server);
  }

  // The order of the names is up to the file system, so a directory with several files needs a
  // matcher that ignores order.
  static std::vector<std::string> FilesIn(const std::string& directory) {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(directory))
      names.push_back(file.path().filename());
    return names;
  }

  Host host_;
  const std::string model_ = support::content_of(test::PackagedModels() + "/" + FileName("1.0"));
  int changes_ = 0;
  support::Received<std::string> statuses_;
};

TEST_F(ModelsTest, TheChoiceHoldsFromTheLoginToTheLogout) {
  Choose("1.0");
  const auto sdk = host_.CreateSdk();
  EXPECT_THAT(sdk->GetModelVersions(), ElementsAre(Pair(kNc, "2.0")));
  ASSERT_TRUE(sdk->ActivateUser("G1", "agent.one", false).result.success);
  // The chosen file is packaged, so the first status is already "ready", with no "not ready"
  // before it.
  EXPECT_THAT(statuses_.Await(1), ElementsAre("1.0 ready"));
  EXPECT_THAT(sdk->GetModelVersions(), ElementsAre(Pair(kNc, "1.0")));
  ASSERT_TRUE(sdk->DeactivateUser().success);
  EXPECT_THAT(sdk->GetModelVersions(), ElementsAre(Pair(kNc, "2.0")));
  // The account offers 1.0 as a release too, but a file at hand must not be downloaded.
  EXPECT_THAT(host_.server.lines("GET /models/*"), testing::IsEmpty());
}

TEST_F(ModelsTest, AMissingFileIsDownloadedAndTakesThePlaceOfTheLastDownload) {
  // With a heartbeat every second, the second choice arrives without another login.
  host_.account.settings["hbFrequencyInSeconds"] = 1;
  // No earlier download may be kept, which is why 3.0 has to be gone once 3.1 is ready.
  host_.account.settings["modelsRetentionLimit"] = 0;
  Choose("3.0");
  const auto sdk = host_.CreateSdk();
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  EXPECT_THAT(statuses_.Await(2), ElementsAre("3.0 not ready", "3.0 ready"));
  EXPECT_THAT(sdk->GetModelVersions(), ElementsAre(Pair(kNc, "3.0")));

  Choose("3.1");
  ASSERT_TRUE(statuses_.AwaitValue("3.1 ready"));
  EXPECT_THAT(sdk->GetModelVersions(), ElementsAre(Pair(kNc, "3.1")));
  EXPECT_THAT(FilesIn(host_.params.dyn_models_dir), ElementsAre(FileName("3.1")));
  // Clearing up concerns downloads only; the packaged files stay, although neither is in use.
  EXPECT_THAT(FilesIn(host_.params.models_dir), UnorderedElementsAre(FileName("1.0"), FileName("2.0")));
}

TEST_F(ModelsTest, ADownloadGoesOnWhereAKilledProcessHasLeftIt) {
  const std::string file = host_.params.dyn_models_dir + "/" + FileName("3.0");
  // What a process that ended too early would leave: the first 1000 bytes, under the name that a
  // download has until it is complete.
  support::write_file(file + ".tmp", model_.substr(0, 1000));
  Choose("3.0");
  auto sdk = host_.CreateSdk();
  ASSERT_TRUE(sdk->ActivateUser("G1", "agent.one", false).result.success);
  ASSERT_TRUE(statuses_.AwaitValue("3.0 ready"));
  // Ends the SDK before the checks, so that no further status, request or file can turn up while
  // they run.
  sdk.reset();

  EXPECT_THAT(statuses_.All(), ElementsAre("3.0 not ready", "3.0 ready"));
  const auto requests = host_.server.requests("GET /models/*");
  ASSERT_EQ(requests.size(), 1);
  // Bytes 0 to 999 are there already, so the request starts at 1000.
  EXPECT_EQ(requests[0].header("Range"), "bytes=1000-");
  EXPECT_THAT(FilesIn(host_.params.dyn_models_dir), ElementsAre(FileName("3.0")));
  // Compares the joined file with the whole model. The plain comparison keeps a failure from
  // printing both of them.
  EXPECT_TRUE(support::content_of(file) == model_);
}

}  // namespace
}  // namespace talvo
