// The C functions on a whole SDK: a demo account on loopback, and the stand-in for the conversion servers,
// which halves the sound. That the header is plain C is shown by examples/c.
#include "talvo/talvo.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <random>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "facade/ending.h"
#include "loopback/demo_account.h"
#include "models/test_models.h"
#include "support/event.h"
#include "support/received.h"
#include "support/temporary_directory.h"

namespace {

using loopback::Gate;
using loopback::Reply;
using testing::Each;
using testing::ElementsAre;

struct TalvoTest : testing::Test {
  TalvoTest() {
    setenv("TALVO_SERVICES", server.services_file().c_str(), 1);
    loopback::DemoAccount account;
    account.settings["ncConfiguration"]["remoteInferencingConfig"]["sipEndpoint"] = "sip.example.com";
    account.serve(server);
    params.storage_dir = directory.path().c_str();
    params.events.user_data = this;
    attributes.audio_attributes.sampling_rate = 16000;
    attributes.audio_attributes.model_name = "nc";
    attributes.audio_attributes.user_data = this;
  }

  ~TalvoTest() override {
    talvo_processor_destroy(processor);
    talvo_sdk_destroy(sdk);
    talvo::AwaitEnds();
  }

  void Create() { ASSERT_EQ(talvo_sdk_create(&params, &sdk), TALVO_OK); }

  void LogIn() {
    talvo_sdk_result* login = nullptr;
    ASSERT_EQ(talvo_sdk_activate_api_key(sdk, "key", &login), TALVO_OK);
    EXPECT_TRUE(login->success) << login->message;
    talvo_sdk_result_free(login);
  }

  int CreateProcessor() { return talvo_sdk_create_audio_processor(sdk, &attributes, &processor); }

  loopback::Server server;
  const support::TemporaryDirectory directory;
  talvo_init_params params = talvo_init_params_default();
  talvo_processor_attributes attributes = talvo_processor_attributes_default();
  talvo_sdk* sdk = nullptr;
  talvo_processor* processor = nullptr;

  // For callbacks, which get the test as their user data.
  support::Received<std::string> events;
  support::Event begin, done;
};

TalvoTest& From(void* user_data) {
  return *static_cast<TalvoTest*>(user_data);
}

// ---- The main road ---------------------------------------------------------------------------------------

TEST_F(TalvoTest, TellsWhatBecomesOfRequests) {
  params.events.activation_notify = [](const talvo_activation_event_data* login, void* test) {
    From(test).events.Add(login->user_info.first_name);
  };
  params.events.feedback_notify = [](const talvo_feedback_event_data* feedback, void* test) {
    From(test).events.Add(feedback->success ? "sent" : "not sent");
  };
  params.events.deactivation_notify = [](const talvo_sdk_result* logout, void* test) {
    From(test).events.Add(logout->success ? "out" : logout->message);
  };
  Create();

  char* version = nullptr;
  ASSERT_EQ(talvo_sdk_get_version(sdk, &version), TALVO_OK);
  EXPECT_STREQ(version, TALVO_VERSION);
  talvo_string_free(version);

  talvo_feedback_event_data* feedback = nullptr;
  ASSERT_EQ(talvo_sdk_submit_feedback(sdk, true, "good", &feedback), TALVO_OK);
  EXPECT_FALSE(feedback->success);  // nobody is logged in
  talvo_feedback_event_data_free(feedback);

  talvo_activation_event_data* login = nullptr;
  ASSERT_EQ(talvo_sdk_activate_user(sdk, "G1", "agent.one", true, &login), TALVO_OK);
  EXPECT_TRUE(login->result.success) << login->result.message;
  EXPECT_STREQ(login->group_info.id, "G1");
  talvo_activation_event_data_free(login);

  EXPECT_EQ(talvo_sdk_deactivate_user_async(sdk), TALVO_OK);
  EXPECT_THAT(events.Await(3), ElementsAre("not sent", "Ada", "out"));
  talvo_sdk_result* logout = nullptr;
  ASSERT_EQ(talvo_sdk_deactivate_user(sdk, &logout), TALVO_OK);
  EXPECT_EQ(logout->error_type, TALVO_ERROR_BAD_REQUEST);
  EXPECT_STREQ(logout->message, "User is not activated");
  talvo_sdk_result_free(logout);
}

TEST_F(TalvoTest, ConvertsSoundUntilTheSdkEnds) {
  attributes.audio_attributes.channels = 2;
  attributes.audio_attributes.audio_pipeline_state_notify = [](talvo_pipeline_state state, void* test) {
    if (state == TALVO_PIPELINE_RUNNING) From(test).done.set();
  };
  Create();
  EXPECT_EQ(CreateProcessor(), TALVO_NOT_ACTIVATED);
  LogIn();
  ASSERT_EQ(CreateProcessor(), TALVO_OK);
  ASSERT_TRUE(done.wait());

  const std::vector<float> samples(640, 0.5F);
  talvo_audio_frame frame{samples.data(), 320};
  ASSERT_EQ(talvo_processor_process_frame(processor, &frame, &frame), TALVO_OK);
  ASSERT_EQ(frame.frame_count, 320U);
  EXPECT_THAT(std::span(frame.samples, 640), Each(0.25F));

  EXPECT_EQ(talvo_sdk_destroy(sdk), TALVO_OK);
  frame = {samples.data(), 320};
  EXPECT_EQ(talvo_processor_process_frame(processor, &frame, &frame), TALVO_OK);
  EXPECT_EQ(frame.frame_count, 0U);
}

TEST_F(TalvoTest, ListsModelsAndDevicesAndAnswersAnEnrolment) {
  const std::string models = talvo::test::PackagedModels();
  params.models_dir = models.c_str();
  params.events.voice_personalisation_notify = [](const talvo_voice_personalisation_result* result,
                                                  void* test) {
    if (result->status == 2 && result->type == TALVO_VOICE_PERSONALISATION_AUTO) From(test).done.set();
  };
  Create();

  talvo_model_version_list* versions = nullptr;
  ASSERT_EQ(talvo_sdk_get_model_versions(sdk, &versions), TALVO_OK);
  ASSERT_EQ(versions->count, 1U);
  EXPECT_EQ(versions->items[0].model_type, TALVO_MODEL_NOISE_CANCELLATION);
  EXPECT_STREQ(versions->items[0].version, "1.0");
  talvo_model_version_list_free(versions);

  talvo_audio_device_list* devices = nullptr;
  ASSERT_EQ(talvo_sdk_get_audio_devices(sdk, &devices), TALVO_OK);
  ASSERT_NE(devices, nullptr);
  EXPECT_EQ(devices->count, 0U);
  talvo_audio_device_list_free(devices);

  LogIn();
  constexpr auto kAuto = TALVO_VOICE_PERSONALISATION_AUTO;
  talvo_sdk_result* started = nullptr;
  EXPECT_EQ(talvo_sdk_start_speaker_enrollment(sdk, nullptr, kAuto, &started), TALVO_INVALID_ARGUMENT);
  ASSERT_EQ(talvo_sdk_start_speaker_enrollment(sdk, "mic-1", kAuto, &started), TALVO_OK);
  EXPECT_STREQ(started->message, "Device not found");
  talvo_sdk_result_free(started);
  EXPECT_EQ(talvo_sdk_stop_speaker_enrollment(sdk, kAuto), TALVO_OK);
  EXPECT_TRUE(done.wait());
}

// ---- Refusals --------------------------------------------------------------------------------------------

TEST_F(TalvoTest, TellsWhyThereIsNoProcessor) {
  Create();
  LogIn();
  attributes.audio_attributes.channels = 3;
  EXPECT_EQ(CreateProcessor(), TALVO_INVALID_ARGUMENT);
  attributes.audio_attributes.channels = 1;
  attributes.audio_attributes.cloud_inferencing = false;
  EXPECT_EQ(CreateProcessor(), TALVO_INTERNAL_ERROR);  // there are no model files
  server.on("POST /api/v1/groups/G1/get-entitled-models",
            Reply{.body = R"({"message": "", "data": {"items": []}})"});
  EXPECT_EQ(CreateProcessor(), TALVO_NOT_ENTITLED);
  EXPECT_EQ(processor, nullptr);
}

TEST_F(TalvoTest, RefusesNullAndHandlesThatAreNoMore) {
  Create();
  LogIn();
  ASSERT_EQ(CreateProcessor(), TALVO_OK);
  talvo_sdk* const old_sdk = std::exchange(sdk, nullptr);
  talvo_processor* const old_processor = std::exchange(processor, nullptr);

  auto* login = reinterpret_cast<talvo_activation_event_data*>(this);  // must become null
  EXPECT_EQ(talvo_sdk_activate_user(old_sdk, nullptr, "user", false, &login), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(login, nullptr);
  EXPECT_EQ(talvo_sdk_activate_user(old_sdk, "group", "user", false, nullptr), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(talvo_sdk_create(nullptr, &sdk), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(talvo_sdk_create(&params, nullptr), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(talvo_sdk_synthesis(old_sdk, nullptr), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(talvo_sdk_create_audio_processor(old_sdk, nullptr, &processor), TALVO_INVALID_ARGUMENT);
  talvo_audio_frame frame{};
  EXPECT_EQ(talvo_processor_process_frame(old_processor, nullptr, &frame), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(talvo_processor_process_frame(old_processor, &frame, nullptr), TALVO_INVALID_ARGUMENT);

  EXPECT_EQ(talvo_processor_destroy(old_processor), TALVO_OK);
  EXPECT_EQ(talvo_processor_process_frame(old_processor, &frame, &frame), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(talvo_processor_destroy(old_processor), TALVO_INVALID_ARGUMENT);
  EXPECT_EQ(talvo_sdk_destroy(old_sdk), TALVO_OK);
  auto* const other_kind = reinterpret_cast<talvo_sdk*>(old_processor);
  auto* const made_up = reinterpret_cast<talvo_sdk*>(this);
  for (talvo_sdk* const wrong : {old_sdk, other_kind, made_up, sdk}) {
    EXPECT_EQ(talvo_sdk_activate_user(wrong, "group", "user", false, &login), TALVO_INVALID_ARGUMENT);
    EXPECT_EQ(talvo_sdk_deactivate_user_async(wrong), TALVO_INVALID_ARGUMENT);
    EXPECT_EQ(talvo_sdk_create_audio_processor(wrong, &attributes, &processor), TALVO_INVALID_ARGUMENT);
    EXPECT_EQ(talvo_sdk_destroy(wrong), TALVO_INVALID_ARGUMENT);
  }

  talvo_string_free(nullptr);
  talvo_sdk_result_free(nullptr);
  talvo_activation_event_data_free(nullptr);
  talvo_feedback_event_data_free(nullptr);
}

// ---- Ends ------------------------------------------------------------------------------------------------

TEST_F(TalvoTest, EndsInsideACallbackWhileAnotherThreadWaits) {
  params.events.feedback_notify = [](const talvo_feedback_event_data*, void* test) {
    EXPECT_EQ(talvo_sdk_destroy(From(test).sdk), TALVO_OK);
    EXPECT_EQ(talvo_sdk_deactivate_user_async(From(test).sdk), TALVO_INVALID_ARGUMENT);
    From(test).done.set();
  };
  const std::string request = "POST /api/v1/app/endpoint/authenticate";
  server.on(request, Reply{.hold = Gate()});
  Create();
  const auto waiting = std::async(std::launch::async, [this] {
    talvo_activation_event_data* login = nullptr;
    EXPECT_EQ(talvo_sdk_activate_user(sdk, "G1", "agent.one", false, &login), TALVO_OK);
    EXPECT_FALSE(login->result.success);
    talvo_activation_event_data_free(login);
  });
  server.wait_for(request);
  EXPECT_EQ(talvo_sdk_submit_feedback_async(sdk, true, "good"), TALVO_OK);
  EXPECT_TRUE(done.wait());
}

TEST_F(TalvoTest, EndsAProcessorInsideItsCallbackWhileAnotherThreadConverts) {
  attributes.audio_attributes.audio_pipeline_state_notify = [](talvo_pipeline_state, void* test) {
    if (!From(test).begin.wait()) return;
    From(test).events.Add(talvo_status_message(talvo_processor_destroy(From(test).processor)));
  };
  Create();
  LogIn();
  ASSERT_EQ(CreateProcessor(), TALVO_OK);
  const std::vector<float> samples(160);
  talvo_audio_frame frame;
  int frames = 0;
  do {
    frame = {samples.data(), samples.size()};
    if (++frames == 10) begin.set();
  } while (talvo_processor_process_frame(processor, &frame, &frame) == TALVO_OK);
  EXPECT_THAT(events.Await(1), ElementsAre("OK"));
}

TEST_F(TalvoTest, EndsWhileThreadsFightOverItsHandles) {
  std::atomic<talvo_sdk*> some_sdk = nullptr;
  std::atomic<talvo_processor*> some_processor = nullptr;
  const auto fight = [&](unsigned seed) {
    const std::vector<float> samples(160);
    std::minstd_rand random(seed);
    for (int i = 0; i < 200; ++i) {
      talvo_sdk* new_sdk = nullptr;
      talvo_sdk_result* result = nullptr;
      talvo_processor* new_processor = nullptr;
      talvo_audio_frame frame{samples.data(), samples.size()};
      switch (random() % 8) {
        case 0:
          EXPECT_EQ(talvo_sdk_create(&params, &new_sdk), TALVO_OK);
          talvo_sdk_destroy(some_sdk.exchange(new_sdk));
          break;
        case 1:
          talvo_sdk_activate_api_key(some_sdk, "key", &result);
          talvo_sdk_result_free(result);
          break;
        case 2:
          talvo_sdk_create_audio_processor(some_sdk, &attributes, &new_processor);
          talvo_processor_destroy(some_processor.exchange(new_processor));
          break;
        case 3:
          talvo_processor_destroy(some_processor);
          break;
        default:
          talvo_processor_process_frame(some_processor, &frame, &frame);
      }
    }
  };
  {
    std::vector<std::jthread> threads;
    for (unsigned seed = 1; seed <= 4; ++seed) threads.emplace_back(fight, seed);
  }
  sdk = some_sdk;
  processor = some_processor;
}

}  // namespace
