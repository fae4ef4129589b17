// The choice of a user's models against a demo account: what is asked, posted and downloaded, and a logout in
// the midst of it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "support/files.h"
#include "support/next_message.h"
#include "user/service/test_fixture.h"

namespace talvo_sdk::user {
namespace {

using namespace std::chrono_literals;
using loopback::Gate;
using loopback::Reply;
using messaging::Messages;
using support::next_message;
using testing::ElementsAre;
using testing::IsEmpty;

const std::string kReleases = "POST /api/v1/groups/G1/get-model-releases";
const std::string kName = "OB-NC3.0.ONNX.hdf5";
const std::string kFile = "GET /models/" + kName;

// The inbound model is packaged, the outbound one is not.
struct Selection : Host, testing::Test {
  Selection() {
    account.settings["ncConfiguration"].update(
        {{"inboundModelVersion", "2.0"}, {"outboundModelVersion", "3.0"}});
    account.releases = {{"2.0", {"IB-NC2.0.ONNX.hdf5", "inbound"}}, {"3.0", {kName, "weights"}}};
    support::write_file(models_dir / "IB-NC2.0.ONNX.hdf5");
  }

  void begin_session() {
    account.serve(server);
    ASSERT_TRUE(log_in());
    take_messages();
  }
  Result select() { return service.fetch_selected_models(kNeverStops); }
  std::vector<types::structs::ModelInfo> next_list() {
    return next_message<Messages::SelectedModels>(*queue).value().data.models;
  }
};

TEST_F(Selection, PostsTheListAndThenFetchesWhatIsMissing) {
  EXPECT_EQ(select().error().detail, "Not authenticated");
  begin_session();
  ASSERT_TRUE(select());

  const auto models = next_list();
  ASSERT_EQ(models.size(), 2);
  EXPECT_EQ(models[0].destination_path, models_dir / "IB-NC2.0.ONNX.hdf5");
  EXPECT_TRUE(models[1].is_download_required);
  EXPECT_EQ(next_message<Messages::ModelDownloadStarted>(*queue).value().file_name, kName);
  EXPECT_EQ(next_message<Messages::ModelReady>(*queue).value().data.destination_path, dynamic_dir / kName);
  EXPECT_EQ(support::content_of(dynamic_dir / kName), "weights");
  EXPECT_THAT(delivered(kReleases), testing::UnorderedElementsAre(R"({"page":1,"perPage":1,"query":"2.0"})",
                                                                  R"({"page":1,"perPage":1,"query":"3.0"})"));

  ASSERT_TRUE(select());
  EXPECT_FALSE(next_list().at(1).is_download_required);
  EXPECT_EQ(server.requests("GET /models/*").size(), 1);
}

TEST_F(Selection, ReportsAFileThatTheServerDoesNotHaveAfterFourTries) {
  begin_session();
  server.on(kFile, Reply{.status = 404});
  ASSERT_TRUE(select());
  next_list();
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(next_message<Messages::ModelDownloadStarted>(*queue));
  const auto failed = next_message<Messages::ModelDownloadFailed>(*queue).value();
  EXPECT_EQ(failed.file_name, "OB-NC");
  EXPECT_EQ(failed.error, R"(HttpError { status: 404, message: "Not Found" })");
  EXPECT_EQ(server.requests(kFile).size(), 4);
  EXPECT_TRUE(std::filesystem::is_empty(dynamic_dir));
}

TEST_F(Selection, LeavesOutModelsThatNeedANewerSdk) {
  begin_session();
  server.on(kReleases, Reply{.body = R"({"message":"","data":{"items":[{
      "featureKey":"nc","featureName":"NC","version":"3.0","versionType":"","releaseNotes":"","downloadLinks":[],
      "minAppVersion":"2.0.2","params":[],"createdBy":"","releaseDate":"2025-01-01T00:00:00Z",
      "createdAt":"2025-01-01T00:00:00Z","updatedAt":"2025-01-01T00:00:00Z"}]}})"});
  ASSERT_TRUE(select());
  EXPECT_THAT(next_list(), ElementsAre(testing::Field(&types::structs::ModelInfo::model_version, "2.0")));
}

TEST_F(Selection, HeedsTheGroupsWindowAndSpeedLimit) {
  clock.set_wall(std::chrono::floor<std::chrono::days>(clock.wall_now()));  // 09:00 in Tokyo
  account.settings["timezone"] = "Asia/Tokyo";
  account.settings["downloadPreferences"] = {
      {"startTime", "09:01"}, {"endTime", "10:00"}, {"networkThrottleSpeedInKbps", 2}};
  begin_session();
  ASSERT_TRUE(select());
  ASSERT_TRUE(clock.await_sleeper(30s));
  EXPECT_THAT(server.requests(kFile), IsEmpty());
  clock.advance(60s);
  EXPECT_TRUE(clock.await_sleeper(2s));
}

TEST_F(Selection, PostsNothingWhenOneRequestFails) {
  begin_session();
  server.on(kReleases, Reply{.status = 503}, Reply{.body = R"({"message":"","data":{"items":[]}})"});
  EXPECT_EQ(select().error().kind, UserError::ServerDown);
  EXPECT_THAT(events(), IsEmpty());
}

TEST_F(Selection, AsksForAllReleasesAtOnceAndIsStoppedByALogout) {
  begin_session();
  server.on(kReleases, Reply{.hold = Gate()});
  auto selection = std::async(std::launch::async, [&] { return select(); });
  server.wait_for(kReleases, 2);
  EXPECT_TRUE(log_out());
  EXPECT_EQ(selection.get().error().detail, "Stopped");
  EXPECT_THAT(events(), ElementsAre("Deactivate true"));
}

TEST_F(Selection, GoesOnAfterALogoutWhereTheDownloadWas) {
  account.releases["3.0"].content = std::string(10'000, 'w');
  account.settings["downloadPreferences"]["networkThrottleSpeedInKbps"] = 1;
  begin_session();
  ASSERT_TRUE(select());
  ASSERT_TRUE(clock.await_sleeper(4s));
  ASSERT_TRUE(log_out());
  const auto kept = file_size(dynamic_dir / (kName + ".tmp"));

  account.settings["downloadPreferences"]["networkThrottleSpeedInKbps"] = -1;
  begin_session();
  ASSERT_TRUE(select());
  next_list();
  EXPECT_TRUE(next_message<Messages::ModelDownloadStarted>(*queue));
  EXPECT_TRUE(next_message<Messages::ModelReady>(*queue));
  EXPECT_EQ(server.wait_for(kFile, 2).header("Range"), fmt::format("bytes={}-", kept));
}

}  // namespace
}  // namespace talvo_sdk::user
