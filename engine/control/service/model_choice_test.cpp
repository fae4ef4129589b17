// The group's choice of models, as the cloud half reports it: what is selected, reloaded and told.
#include "control/service/model_choice.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/engine_bench.h"

namespace talvo::control {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

SelectedModelInfo OnDisk(ModelType type, const std::string& version) {
  return {.model_type = type, .model_version = version, .is_outbound = true};
}

SelectedModelInfo Awaited(ModelType type, const std::string& version, const std::string& accent = "BASE") {
  SelectedModelInfo info = OnDisk(type, version);
  info.is_download_required = true;
  info.source_accent = accent;
  info.target_accent = "US";
  return info;
}

class Choice : public testing::Test {
 protected:
  void Choose(const std::vector<SelectedModelInfo>& infos) {
    bench_->model_choice().ProcessSelectedModelsInfo(infos);
  }
  void Ready(ModelType type, const std::filesystem::path& file) {
    bench_->model_choice().HandleModelReadyFromSdk(
        {.model_type = type, .is_outbound = true, .model_retentions_limit = 3, .destination_path = file});
  }
  std::vector<std::string> Told() { return std::exchange(bench_.statuses, {}); }
  std::string Version(ModelType type) { return bench_->model_keys().GetModelVersions()[type]; }

  EngineBench bench_{{"OB-NC1.0", "OB-NC2.0", "IB-NC1.0", "AT4.0.BASE.US", "SE1.0"}};
};

// ---- Without a request, as on every platform without devices

TEST_F(Choice, HoldsUntilTheLogout) {
  bench_->directions().SetSupportedModelTypes({}, true);
  EXPECT_EQ(Version(kNc), "2.0");
  Choose({OnDisk(kNc, "1.0"), OnDisk(kSe, "9.0")});
  EXPECT_THAT(Told(), ElementsAre("NC out 1.0 ready"));
  std::string at, nc_inbound, nc_outbound, se_inbound, se_outbound;
  bench_->model_choice().GetSelectedModelsVersion(at, nc_inbound, nc_outbound, se_inbound, se_outbound);
  EXPECT_THAT((std::array{at, nc_inbound, nc_outbound, se_inbound, se_outbound}),
              ElementsAre("4.0", "1.0", "1.0", "1.0", "1.0"));
  bench_->HandleDeactivation();
  EXPECT_EQ(Version(kNc), "2.0");
}

TEST_F(Choice, TellsOfEachDownloadOnceBeforeAndOnceAfter) {
  bench_->directions().SetSupportedModelTypes({}, true);
  for (const std::string version : {"1.1", "1.2"}) {
    Choose({Awaited(kNc, version)});
    Choose({Awaited(kNc, version)});
    Ready(kNc, bench_.File(bench_.params.dyn_models_dir, "OB-NC" + version));  // isn't there
    const std::filesystem::path file = bench_.Download("OB-NC" + version);
    Ready(kNc, file);
    Ready(kNc, file);
    Choose({OnDisk(kNc, version)});
    EXPECT_THAT(Told(), ElementsAre("NC out " + version + " awaited", "NC out " + version + " ready"));
    EXPECT_EQ(Version(kNc), version);
  }
  Choose({Awaited(kNc, "1.3")});
  Choose({OnDisk(kNc, "1.2")});
  EXPECT_THAT(Told(), ElementsAre("NC out 1.3 awaited", "NC out 1.2 ready"));

  Ready(kAt, bench_.Download("AT5.0.LATAM.US"));
  EXPECT_THAT(Told(), ElementsAre("AT out 5.0 ready")) << "once, although it is skipped as a reload too";
}

TEST_F(Choice, ClearsOldDownloadsAway) {
  auto time = std::filesystem::file_time_type::clock::now();
  for (const char* name : {"OB-NC1.0", "OB-NC1.1", "OB-NC1.2", "OB-NC1.3", "OB-NC1.4"})
    last_write_time(bench_.Download(name), time += std::chrono::seconds(1));
  Choose({});
  Ready(kNc, bench_.File(bench_.params.dyn_models_dir, "OB-NC1.0"));
  std::vector<std::string> left;
  for (const auto& file : std::filesystem::directory_iterator(bench_.params.dyn_models_dir))
    left.push_back(file.path().stem().stem());
  EXPECT_THAT(left, testing::UnorderedElementsAre("OB-NC1.0", "OB-NC1.2", "OB-NC1.3", "OB-NC1.4"));
}

TEST(ChoiceWithoutPackagedModels, EndsWithTheLogoutToo) {
  EngineBench bench({});
  bench.Download("OB-NC1.0");
  const std::vector choice = {OnDisk(kNc, "1.0"), Awaited(kAt, "4.0")};
  for (int login = 0; login < 2; ++login) {
    bench->model_choice().ProcessSelectedModelsInfo(choice);
    EXPECT_THAT(std::exchange(bench.statuses, {}), ElementsAre("NC out 1.0 ready", "AT out 4.0 blocking"));
    bench->HandleDeactivation();
    EXPECT_THAT(bench->model_keys().GetModelVersions(), IsEmpty());
  }
}

TEST_F(Choice, BlocksOnlyForOtherAccentsAndNotDuringACall) {
  Choose({Awaited(kAt, "4.1")});
  Choose({Awaited(kAt, "5.0", "LATAM")});
  EXPECT_THAT(Told(), ElementsAre("AT out 4.1 awaited", "AT out 5.0 blocking"));
  bench_.SetCall(true);
  Choose({Awaited(kAt, "5.1", "LATAM"), OnDisk(kNc, "1.0")});
  EXPECT_THAT(Told(), ElementsAre("AT out 5.1 awaited", "NC out 1.0 ready"));
  bench_.SetCall(false);
  EXPECT_THAT(Told(), ElementsAre("AT out 5.1 blocking"));
}

// ---- With a running product

TEST_F(Choice, WaitsForTheEndOfTheCall) {
  bench_.Synthesis({.enable = true});
  bench_.SetCall(true);
  Ready(kNc, bench_.Download("OB-NC1.1"));
  Choose({OnDisk(kNc, "1.1")});
  bench_->model_choice().HandleAudioSessionEvent(0, kSpeaker);
  EXPECT_THAT(bench_.loads, ElementsAre("NC out 2.0"));
  EXPECT_THAT(Told(), IsEmpty());

  bench_.SetCall(false);
  bench_.SetCall(false);
  EXPECT_THAT(bench_.loads, ElementsAre("NC out 2.0", "NC out 1.1"));
  EXPECT_THAT(Told(), ElementsAre("NC out 1.1 ready"));
  EXPECT_THAT(bench_.events,
              ElementsAre(R"(ModelSwitchEvent {"Flow":"NC_OUT","FileName":"OB-NC1.1.ONNX.hdf5"})"));
  EXPECT_TRUE(bench_[kMic].engine->IsSynthesisEnabled());
}

TEST_F(Choice, TriesAFailedReloadAgainAndDoesNotCallItReady) {
  bench_.Synthesis({.enable = true});
  const std::filesystem::path file = bench_.Download("OB-NC3.0");
  Ready(kNc, file);
  EXPECT_THAT(Told(), IsEmpty());
  EXPECT_THAT(bench_.events,
              ElementsAre(R"(ModelLoadFailedEvent {"Flow":"NC_OUT","FileName":"OB-NC3.0.ONNX.hdf5"})"));
  EXPECT_FALSE(bench_[kMic].engine->IsSynthesisEnabled());

  rename(bench_.Download("OB-NC1.1"), file);
  bench_.SetCall(false);
  EXPECT_THAT(Told(), ElementsAre("NC out 3.0 ready"));
  EXPECT_TRUE(bench_[kMic].engine->IsSynthesisEnabled());
}

TEST_F(Choice, DoesNotTakeAFailedReloadAsNeedless) {
  bench_.Synthesis({.enable = true, .model = kSe});
  const std::filesystem::path broken = bench_.File(bench_.params.dyn_models_dir, "SE2.0");
  rename(bench_.Download("OB-NC3.0"), broken);
  Ready(kSe, broken);
  bench_.SetCall(false);
  EXPECT_THAT(Told(), IsEmpty());
  EXPECT_THAT(bench_.events, testing::Contains(testing::StartsWith("ModelLoadFailedEvent")).Times(2));
}

TEST_F(Choice, TakesAReloadThatHasBecomeNeedlessAsDone) {
  bench_.Synthesis({.enable = true, .model = kSe});
  bench_.events.clear();
  bench_.SetCall(true);
  bench_->model_keys().SetSeParams("se_st_vad", "", true);
  bench_->model_keys().SetSeParams("se_vi_auto", "", true);
  bench_.SetCall(false);
  EXPECT_THAT(bench_.loads, ElementsAre("SE out 1.0"));
  EXPECT_THAT(bench_.events, IsEmpty());
  EXPECT_THAT(Told(), ElementsAre("SE out 1.0 ready"));
}

}  // namespace
}  // namespace talvo::control
