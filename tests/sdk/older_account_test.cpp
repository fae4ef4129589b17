// A user whom only the older account service knows, from the login to the logout.
#include "loopback/older_account.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host.h"
#include "support/event.h"
#include "support/files.h"
#include "support/received.h"

namespace talvo {
namespace {

using loopback::Reply;
using nlohmann::json;

class OlderAccountTest : public testing::Test {
 protected:
  // The host has already set up the demo account on this server, so this must come after it. With
  // a 404 for the login there, only the older service can let the user in.
  OlderAccountTest() { host_.server.on("POST /api/v1/app/endpoint/authenticate", Reply{.status = 404}); }

  Host host_;
  // The workspace number, which the tests give as the first part of the login.
  loopback::OlderAccount workspace_{"42"};
};

TEST_F(OlderAccountTest, TakesTheLoginThatTheCurrentServiceDoesNotKnow) {
  host_.params.models_dir = host_.directory.path() / "packaged";
  support::write_file(host_.params.models_dir + "/AT2.1.OV.hdf5");
  support::write_file(host_.params.models_dir + "/IB-NC3.0.ONNX.hdf5");
  workspace_.model_type = "AT";
  workspace_.serve(host_.server);
  const auto sdk = host_.CreateSdk();

  // The spaces around the workspace are dropped before it is joined with the agent: " 42 " and "7"
  // make the licence key 42-7.
  const auto login = sdk->ActivateUser(" 42 ", "7", false);
  ASSERT_TRUE(login.result.success) << login.result.message;
  // The version is 1 while a user of the older service is logged in, and 0 again after the logout.
  EXPECT_EQ(sdk->GetPortalVersion(), 1);
  const json request = json::parse(host_.server.wait_for("POST /api/agents/authenticate?api-version=7").body);
  EXPECT_EQ(request["licenseKey"], "42-7");
  EXPECT_EQ(request["installerId"], "installer-id-placeholder");
  EXPECT_EQ(request["skipLastLoginCheck"], false);
  // The request names the packaged files by kind. No outbound model was written above, so its name
  // is empty. Parsing and dumping sorts the keys, so their order in the request doesn't matter
  // here.
  EXPECT_EQ(request["models"].dump(), R"({"at":"AT2.1.OV.hdf5","ncIn":"IB-NC3.0.ONNX.hdf5","ncOut":""})");
  // This body is compared as it was sent, so even the order of its members has to stay.
  EXPECT_EQ(host_.server.wait_for("PATCH /api/agents/5/preferences?api-version=6").body,
            R"({"loginId":"42-7","preferenceName":"IsSynthesisEnabled","newValue":true,)"
            R"("reason":"Toggle based on user's preference","metadata":{"updatedBy":"User"}})");
  EXPECT_FALSE(sdk->CreateAudioProcessor(Host::LocalProcessor()));  // the agent's product is another

  EXPECT_TRUE(sdk->DeactivateUser().success);
  EXPECT_EQ(sdk->GetPortalVersion(), 0);
  EXPECT_EQ(host_.server.requests("PATCH /api/agents/5/logout?api-version=2").size(), 1);
}

TEST_F(OlderAccountTest, GetsProcessorsOfItsProductAndItsModelsAndComesBackInTheNextSdk) {
  const std::string model = support::content_of(test::PackagedModels() + "/OB-NC1.0.ONNX.hdf5");
  workspace_.models["ncOut"] = {"OB-NC1.1.ONNX.hdf5", model};
  workspace_.app["version"] = "3.0.0";
  workspace_.serve(host_.server);
  // The callbacks below refer to this event and to the offers, so both are declared before the SDK
  // and outlive it.
  support::Event downloaded;
  host_.params.events.model_ready_notify = [&](const std::vector<ModelReadyStatus>& models) {
    // Other statuses may come first, such as one that says the file isn't ready yet. Only the
    // finished download of 1.1 counts.
    if (!models.empty() && models[0].model_version == "1.1" && models[0].is_ready) downloaded.set();
  };
  support::Received<std::string> offers;
  host_.params.events.auto_update_notify = [&](const AutoUpdateEventData& app) { offers.Add(app.version); };
  auto sdk = host_.CreateSdk();
  ASSERT_TRUE(sdk->ActivateUser("42", "7", false).result.success);

  ProcessorAttributes attributes = Host::LocalProcessor();
  EXPECT_TRUE(sdk->CreateAudioProcessor(attributes));
  // Adds transcription to attributes that were accepted a moment ago, so the refusal can come only
  // from this.
  attributes.asr_attributes.emplace().callback_ = [](auto&&) {};
  EXPECT_FALSE(sdk->CreateAudioProcessor(attributes));
  // The refusal above must come about without a question to the service about entitled models.
  EXPECT_THAT(host_.server.lines("*/get-entitled-models"), testing::IsEmpty());
  ASSERT_TRUE(downloaded.wait());
  EXPECT_TRUE(offers.AwaitValue("3.0.0"));
  host_.server.wait_for("POST /v2/track");

  // Letting go of the SDK isn't a logout: the service hears nothing of it, and the login stays in
  // the storage directory, which the next SDK shares because it gets the same parameters.
  sdk.reset();
  EXPECT_THAT(host_.server.lines("PATCH */logout"), testing::IsEmpty());
  sdk = host_.CreateSdk();
  ASSERT_TRUE(sdk->CachedActivateUser().result.success);
  // The automatic login names the file that the first SDK downloaded, so the new one has found it
  // on disk.
  EXPECT_EQ(json::parse(host_.server.wait_for("POST /api/agents/5/autologin").body)["models"]["ncOut"],
            "OB-NC1.1.ONNX.hdf5");
  EXPECT_TRUE(sdk->DeactivateUser().success);
}

}  // namespace
}  // namespace talvo
