// A whole SDK on a platform that has sound devices, which the tests play, with a demo account on loopback: what
// the host and the services hear when a softphone uses these devices.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "audio/service/played_devices.h"
#include "common/speaker_identity.h"
#include "facade/sdk_impl.h"
#include "loopback/demo_account.h"
#include "models/test_models.h"
#include "support/files.h"
#include "support/log_of.h"
#include "support/received.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Each lives in a process of its own, which support::log_of starts: the log of a process ends with its first SDK. Its
// server is made there too, since a fork copies no threads.
class Desktop {
 public:
  Desktop() {
    setenv("TALVO_SERVICES", server_.services_file().c_str(), 1);
    params_.storage_dir = directory_.path();
    params_.models_dir = test::PackagedModels();
  }

  std::shared_ptr<SdkImpl> CreateAndLogIn() {
    account_.serve(server_);
    const AudioServiceSetup played = platform_.Setup();
    auto sdk = SdkImpl::Create(params_, {.device_manager = played.device_manager,
                                         .audio_element = played.audio_element,
                                         .session_delays = played.session_delays});
    EXPECT_TRUE(sdk->ActivateApiKey("key").success);
    return sdk;
  }

  void Phone(bool is_mic, AudioDeviceState state) { platform_.Report({is_mic, state, 7, "phone"}); }

  // The first body on this path that holds the text. Throws when none comes.
  std::string AwaitPost(const std::string& path, const std::string& text) const {
    for (std::size_t nth = 1;; ++nth) {
      std::string body = server_.wait_for("POST " + path, nth).body;
      if (body.find(text) != std::string::npos) return body;
    }
  }

  std::string AwaitEvent(const std::string& path, const std::string& text) const {
    return AwaitPost("/api/v1/events/" + path, text);
  }

  loopback::Server server_;
  loopback::DemoAccount account_;
  const support::TemporaryDirectory directory_;
  test::PlayedDevices platform_;
  AppInitParams params_;
  support::Received<std::string> heard_;
};

TEST(OwnDevicesTest, EngagesEchoCancellationWhileOneProgramHasBothDirections) {
  support::log_of([] {
    Desktop desktop;
    desktop.account_.settings["isEchoCancellationEnabled"] = true;
    desktop.params_.events.device_in_use_notify = [&](const DeviceInUseData& use) {
      desktop.heard_.Add(std::string(GetEnumName(use.device)) + (use.in_use ? " used" : " free"));
    };
    // On the SDK thread, so that both have expired before it looks at who is left, however short its delay.
    desktop.params_.events.audio_devices_notify = [&](const auto&) {
      for (const bool is_mic : {true, false}) desktop.Phone(is_mic, AudioDeviceState::Expired);
    };
    const auto sdk = desktop.CreateAndLogIn();
    for (const bool is_mic : {true, false}) desktop.Phone(is_mic, AudioDeviceState::Active);
    EXPECT_THAT(desktop.heard_.Await(2), ElementsAre("Microphone used", "Speaker used"));
    desktop.AwaitEvent("states", R"("micEngagedStatus":true)");
    EXPECT_THAT(desktop.AwaitEvent("telemetry", R"("eventName":"AecCallEngaged")"),
                HasSubstr("Talvo Microphone"));

    desktop.platform_.observer->DeviceChangeUpdate();
    EXPECT_THAT(desktop.AwaitEvent("telemetry", R"("eventName":"AecCallDisengaged")"),
                HasSubstr(R"("reason":"call_ended")"));
  });
}

TEST(OwnDevicesTest, TracksCallsOnceTheModelsOfSpeechIntelligenceHaveArrived) {
  support::log_of([] {
    Desktop desktop;
    desktop.account_.features["speech_intelligence"] = {{"metadata", nlohmann::json::object()}};
    desktop.account_.settings["qsiConfiguration"] = {
        {"sttModelVersion", "1.0"}, {"piiModelVersion", "1.1"}, {"eocModelVersion", "1.2"}};
    for (const auto& [product, version] : {std::pair("STT", "1.0"), {"PII", "1.1"}, {"EOC", "1.2"}}) {
      const std::string file = test::TestModel(fmt::format("call/{}1.0.ONNX.hdf5", product));
      desktop.account_.releases[version] = {fmt::format("{}{}.ONNX.hdf5", product, version),
                                            support::content_of(file)};
    }
    desktop.params_.events.qsi_models_readiness_notify = [&](bool ready) {
      desktop.heard_.Add(ready ? "ready" : "loading");
    };
    support::Received<CallTrackEventData> calls;
    desktop.params_.events.call_track_notify = [&](const CallTrackEventData& call) {
      if (!call.call_id.empty()) calls.Add(call);
    };
    const auto sdk = desktop.CreateAndLogIn();
    ASSERT_TRUE(desktop.heard_.AwaitValue("ready"));

    desktop.Phone(true, AudioDeviceState::Active);
    const std::string call_id = calls.Await(1).at(0).call_id;
    sdk->StopCallAsync();
    EXPECT_NE(calls.Await(2).at(1).end_time, "");
    desktop.AwaitEvent("qsi/counters", call_id);
    EXPECT_THAT(desktop.server_.wait_for("POST /api/v1/calls/" + call_id + "/transcripts").body,
                HasSubstr("Completed"));
  });
}

TEST(OwnDevicesTest, SendsAnEnrolledVoiceToTheAccountAndNotToTheLog) {
  constexpr auto kManual = VoicePersonalisationType::Manual;
  const std::string former = SpeakerEmbeddingToBase64({0.1F, 0.2F, 0.3F});
  const std::string enrolled = SpeakerEmbeddingToBase64({0.25F, 0.5F, 0.75F});
  const std::string log = support::log_of([&] {
    Desktop desktop;
    desktop.params_.models_dir = test::TestModel("voice");
    desktop.account_.settings["isVoicePersonalizationEnabled"] = true;
    desktop.account_.preferences["speakerEnrollmentConfig"] = {{"speakerEmbedding", former}};
    const auto sdk = desktop.CreateAndLogIn();
    ASSERT_TRUE(sdk->StartSpeakerEnrollment("mic-1", kManual).success);
    desktop.platform_.Speak(std::vector{0.25F, 0.5F, 0.75F, 1.0F});
    sdk->StopSpeakerEnrollment(kManual);
    EXPECT_THAT(desktop.AwaitEvent("telemetry", "accepted"), HasSubstr("Headset Microphone"));
    desktop.AwaitPost("/api/v2/app/*/preferences", enrolled);
  });
  EXPECT_THAT(log, HasSubstr("Using model: wav2identity1.5.hdf5"));
  for (const std::string& voice : {former, enrolled}) EXPECT_THAT(log, Not(HasSubstr(voice)));
}

}  // namespace
}  // namespace talvo
