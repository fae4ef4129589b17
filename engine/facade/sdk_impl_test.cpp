// The SDK on a cloud half that the tests play and on the stand-in for the conversion servers, which halves
// the sound. Most of it is about hosts that let go of things at the worst moment.
#include "facade/sdk_impl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <future>
#include <thread>

#include "audio/dump/audio_dump_manager.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "audio/service/played_devices.h"
#include "facade/ending.h"
#include "facade/mock_cloud.h"
#include "models/test_models.h"
#include "ostrell/test_hooks.h"
#include "support/event.h"
#include "support/log_of.h"
#include "support/received.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using test::MockCloud;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::NiceMock;
using testing::Return;

// A test changes params_, setup_ and attributes_ first and creates the SDK after that, because the
// SDK takes its copies when it starts. The cloud half is built with the fixture, so that its
// answers can be set beforehand, and moves into the SDK in Create(). From then on cloud_ is only a
// view of it, valid until that SDK has ended.
class SdkImplTest : public testing::Test {
 protected:
  SdkImplTest() {
    params_.storage_dir = directory_.path();
    cloud_->login.supported_model_types = {xlink::ModelType::LanguageTranslation};
    // With this endpoint in the login noise cancellation resolves to the conversion servers. A
    // heartbeat without it turns that back to local.
    cloud_->login.settings.nc_remote_inferencing_sip_endpoint = "sip.example.com";
    attributes_.audio_attributes = {.sampling_rate = 16000, .model_name = "nc"};
  }

  std::shared_ptr<SdkImpl> Create() {
    // Works for one SDK per test: the move leaves owned_cloud_ empty, and a second SDK would get a
    // null cloud half. Tests that need another one bring their own factory.
    setup_.new_sdk = [this](const auto&) { return std::move(owned_cloud_); };
    return SdkImpl::Create(params_, setup_);
  }

  std::shared_ptr<SdkImpl> CreateAndLogIn() {
    auto sdk = Create();
    EXPECT_TRUE(sdk->ActivateApiKey("key").success);
    return sdk;
  }

  // Has to come before Create(), since the constructor passes the factories on to the services.
  void PlayDevices() {
    const AudioServiceSetup played = platform_.Setup();
    setup_.device_manager = played.device_manager;
    setup_.audio_element = played.audio_element;
    setup_.session_delays = played.session_delays;
  }

  const support::TemporaryDirectory directory_;
  test::PlayedDevices platform_;
  std::unique_ptr<NiceMock<MockCloud>> owned_cloud_ = std::make_unique<NiceMock<MockCloud>>();
  // Must stay below owned_cloud_: members are initialised in the order of their declaration, and
  // this one reads the pointer.
  NiceMock<MockCloud>* const cloud_ = owned_cloud_.get();
  AppInitParams params_;
  SdkSetup setup_;
  ProcessorAttributes attributes_;
};

// ---- The main road ---------------------------------------------------------------------------------------

TEST_F(SdkImplTest, ConvertsSoundForALoggedInUserUntilItEnds) {
  support::Received<PipelineState> states;
  attributes_.audio_attributes.channels = 2;
  attributes_.audio_attributes.audio_pipeline_state_notify = [&](PipelineState state) { states.Add(state); };
  auto sdk = CreateAndLogIn();
  const auto processor = sdk->CreateAudioProcessor(attributes_);
  ASSERT_TRUE(processor);
  ASSERT_THAT(states.Await(2), ElementsAre(PipelineState::TRYING, PipelineState::RUNNING));

  const std::vector<float> samples(640, 0.5F);
  // The largest size_t, which times two channels no longer fits the type. The answer has to be an
  // empty frame, without a read beyond the 640 samples.
  EXPECT_EQ(processor->ProcessFrame({samples.data(), static_cast<std::size_t>(-1)}).frame_count, 0U);
  const AudioFrame converted = processor->ProcessFrame({samples.data(), 320});
  ASSERT_EQ(converted.frame_count, 320U);
  // The processor outlives the SDK here. Stop() closes it through CloseAll(), so the same call
  // that gave 320 frames before gives 0 afterwards.
  sdk.reset();
  // The samples are read only after the end on purpose, as the host may still do so. 320 frames of
  // two channels are 640 values, each 0.5 halved to 0.25.
  EXPECT_THAT(std::vector(converted.samples, converted.samples + 640), Each(0.25F));
  EXPECT_EQ(processor->ProcessFrame({samples.data(), 320}).frame_count, 0U);
}

TEST_F(SdkImplTest, TellsTheServicesOfItsStartAndOfTheSoundThatWasConverted) {
  // Declared before the SDK, which sends its last report while it ends. So the list is still there
  // when a failed ASSERT leaves the test early.
  support::Received<std::string> telemetry;
  ON_CALL(*cloud_, send_telemetry_event).WillByDefault([&](std::uint8_t type, const std::string& json) {
    telemetry.Add(std::to_string(type) + json);
  });
  params_.models_dir = test::PackagedModels();
  attributes_.audio_attributes.cloud_inferencing = false;
  setup_.usage_period = std::chrono::milliseconds(10);
  auto sdk = CreateAndLogIn();
  const std::vector<float> samples(320);
  const auto processor = sdk->CreateAudioProcessor(attributes_);
  ASSERT_TRUE(processor);
  processor->ProcessFrame({samples.data(), 320});
  // The first event is the start, reported by the constructor before the timer is set up. The
  // second comes from the timer while the processor lives, hence not ended.
  ASSERT_THAT(telemetry.Await(2).at(1), HasSubstr(R"("ended":false)"));
  sdk.reset();
  // Outside callbacks the reset returns after Stop(), whose FlushRawUsage() follows CloseAll() and
  // so finds the stream ended. The timer may have sent more reports in between, so the last event
  // is checked and not the third. Its duration: 320 samples at 16000 Hz are 0.02 s, or 20000 µs.
  const std::vector<std::string> events = telemetry.Await(3);
  EXPECT_THAT(events[0],
              MatchesRegex(R"(0\{"name":"ApplicationStart","data":\{"username":".+","deviceId":".+"\}\})"));
  EXPECT_THAT(
      events.back(),
      MatchesRegex(R"(16\{"eventType":"RAW_USAGE","usage":\{"streams":\[\{"streamId":".+","featureKey":"f",)"
                   R"("parentFeatureKey":"","modelType":"nc","durationUs":20000,"ended":true\}\]\}\})"));
}

TEST_F(SdkImplTest, StartsTheCloudHalfWhereTheHostWantsIt) {
  xlink::SdkInitConfig config;
  setup_.new_sdk = [&](const auto& given) {
    // Copied, because the reference is good only during the call.
    config = given;
    return std::move(owned_cloud_);
  };
  params_.env = static_cast<EnvironmentType>(7);
  params_.models_dir = "models";
  // Not by the fixture's Create(), which would replace the factory above.
  const auto sdk = SdkImpl::Create(params_, setup_);
  const std::filesystem::path storage = directory_.path();
  // The 7 from above isn't handed on as it is; the cloud half gets 3 in its place.
  EXPECT_EQ(config.env, 3);
  EXPECT_EQ(config.logs_dir, storage / "logs");
  EXPECT_EQ(config.config_dir, storage);
  EXPECT_EQ(config.model_dir, std::filesystem::current_path() / "models") << "wherever the host goes later";
  // The host named no directory for these, so Normalised() puts it below the storage directory,
  // and PrepareDirectories() creates it.
  EXPECT_EQ(config.dyn_models_dir, storage / ".dynamic_models");
  EXPECT_TRUE(std::filesystem::is_directory(config.dyn_models_dir));
}

TEST_F(SdkImplTest, WritesTheCloudHalfsLogAndSurvivesBrokenConnections) {
  const std::string log = support::log_of([&] {
    const auto sdk = Create();
    // The default action of SIGPIPE ends the process, so getting past this statement is the check.
    raise(SIGPIPE);
    EXPECT_FALSE(sdk->CreateAudioProcessor(attributes_));
  });
  EXPECT_THAT(log,
              HasSubstr("[ERROR] CreateAudioProcessor: Not Activated, Activate before Creating Processor\n"));
}

TEST_F(SdkImplTest, SharesTheConversionServersWithOtherSdks) {
  const RemoteSDKWrapper& servers = RemoteSDKWrapper::GetInstance();
  ON_CALL(*cloud_, get_access_token).WillByDefault(Return("token"));
  auto sdk = CreateAndLogIn();
  const auto first = sdk->CreateAudioProcessor(attributes_);
  // The second SDK gets a cloud half of its own with a copy of the login, since the fixture's has
  // already moved into the first.
  auto other = SdkImpl::Create(params_, {[&](const auto&) {
                                 auto cloud = std::make_unique<NiceMock<MockCloud>>();
                                 cloud->login = cloud_->login;
                                 return cloud;
                               }});
  EXPECT_TRUE(other->ActivateApiKey("other key").success);
  other.reset();
  // The servers are shared by the whole process. The end of one SDK must not shut them down while
  // another is using them; only the end of the last one does, as checked below.
  EXPECT_TRUE(servers.IsInitialized());
  const auto second = sdk->CreateAudioProcessor(attributes_);
  EXPECT_TRUE(first && second);
  // These are the parameters of the second processor, created after the other SDK had ended. They
  // must still carry the token of the one that is left.
  EXPECT_EQ(remote::test::LastAudioParams().params["access_token"], "token");
  sdk.reset();
  EXPECT_FALSE(servers.IsInitialized());
}

TEST_F(SdkImplTest, GivesLoginsAndHeartbeatsToTheConversionServers) {
  const RemoteSDKWrapper& servers = RemoteSDKWrapper::GetInstance();
  ON_CALL(*cloud_, get_access_token).WillByDefault(Return("token"));
  cloud_->login.user.id = "u1";
  support::Event heard;
  params_.events.heartbeat_notify = [&](const auto&) { heard.set(); };
  auto sdk = CreateAndLogIn();
  EXPECT_EQ(servers.GetAuthContext().user_id, "u1");
  EXPECT_EQ(servers.GetAuthContext().access_token, "token");
  EXPECT_EQ(servers.Resolve(ModelType::NoiseCancellation), InferenceType::Remote);
  cloud_->events->heartbeat_event_notify({});
  // HandleHeartbeatEvent() refreshes the services before it tells the host. Once the host has
  // heard of it, the new settings are in force and Resolve() can be checked without a race.
  ASSERT_TRUE(heard.wait());
  EXPECT_EQ(servers.Resolve(ModelType::NoiseCancellation), InferenceType::Local);
}

TEST_F(SdkImplTest, LetsTheHostWorkWithTheDevices) {
  constexpr auto kManual = VoicePersonalisationType::Manual;
  support::Received<std::string> events;
  std::shared_ptr<SdkImpl> sdk;
  params_.events.audio_devices_notify = [&](const std::vector<AudioDevice>& devices) {
    // Runs on the SDK thread, where an enrollment may start. In the callback of a processor the
    // same call is refused.
    events.Add(devices.at(0).id + (sdk->StartSpeakerEnrollment("mic-1", kManual).success ? " records" : ""));
  };
  params_.events.voice_personalisation_notify = [&](const VoicePersonalisationResult& result) {
    events.Add("status " + std::to_string(result.status));
  };
  PlayDevices();
  sdk = Create();
  EXPECT_EQ(sdk->GetAudioDevices().size(), 2U);
  const SdkResult too_early = sdk->StartSpeakerEnrollment("mic-1", kManual);
  EXPECT_EQ(too_early.error_type, SdkErrorType::BAD_REQUEST);
  EXPECT_EQ(too_early.message, "User is not activated");

  ASSERT_TRUE(sdk->ActivateUser("g", "u", false).result.success);
  platform_.observer->DeviceChangeUpdate();
  ASSERT_THAT(events.Await(1), ElementsAre("mic-1 records"));
  sdk->StopSpeakerEnrollment(kManual);
  EXPECT_EQ(events.Await(2).at(1), "status 2");
  EXPECT_FALSE(platform_.Speak({}));
}

TEST_F(SdkImplTest, TakesTheDebugOptionsThatItKnows) {
  params_.env = EnvironmentType::dev;
  const std::filesystem::path logs = directory_.path() / "logs";
  const std::vector<float> block(160);
  const std::string log = support::log_of([&] {
    const auto sdk = Create();
    // Sets options and then offers one block under the name of the stage. SetDebugOptions()
    // doesn't wait, so without the call in between the block could arrive before the options
    // apply.
    const auto dump_after = [&](const std::map<std::string, std::string>& options, const char* stage) {
      sdk->SetDebugOptions(options);
      sdk->IsRemoteInference();  // waits for the SDK thread
      AudioDumpManager::GetInstance().ProcessAudio(stage, block, 16000, 1, false);
    };
    dump_after({{"audio_dumps", "pause"}}, "before");
    // The unknown option must not keep the others in the same map from taking effect.
    dump_after({{"a", "b"}, {"audio_dumps", "start"}, {"model_config_override", "{}"}}, "during");
    dump_after({{"audio_dumps", "stop"}}, "after");
  });
  EXPECT_THAT(log, HasSubstr("[WARN ] SdkImpl::SetDebugOptions: Unknown option, or unknown value of 'a'"));
  EXPECT_THAT(log, HasSubstr("EngineService::ApplyModelConfigOverride"));
  std::vector<std::string> dumps;
  // The text logs lie below the same directory, so only sound files count. Neither the unknown
  // value "pause" nor "stop" may leave one.
  for (const auto& file : std::filesystem::recursive_directory_iterator(logs)) {
    if (file.path().extension() == ".wav") dumps.push_back(file.path().filename());
  }
  EXPECT_THAT(dumps, ElementsAre(testing::StartsWith("during_")));
}

// ---- Refusals --------------------------------------------------------------------------------------------

bool Refused(const SdkResult& result, const std::string& message) {
  return !result.success && result.error_type == SdkErrorType::BAD_REQUEST && result.message == message;
}

TEST_F(SdkImplTest, LogsInAndOutInTurns) {
  support::Received<std::string> events;
  params_.events.activation_notify = [&](const ActivationEventData& login) {
    events.Add("in " + login.result.message);
  };
  params_.events.deactivation_notify = [&](const SdkResult& logout) { events.Add("out " + logout.message); };
  const auto sdk = Create();
  EXPECT_TRUE(Refused(sdk->DeactivateUser(), "User is not activated"));
  EXPECT_TRUE(sdk->ActivateUser("g", "u", false).result.success);
  EXPECT_TRUE(Refused(sdk->ActivateUser("g", "u", false).result, "User is already activated"));
  EXPECT_TRUE(Refused(sdk->ActivateApiKey("key"), "User is already activated"));
  // A refused call that waits gets its answer as the result, and the host hears no event. An
  // asynchronous one has no result, so its refusal arrives at the callback. That makes four events
  // out of all these calls.
  sdk->AutoActivateUserAsync(true);
  EXPECT_TRUE(sdk->SubmitFeedback(true, "good").success);
  EXPECT_TRUE(sdk->DeactivateUser().success);
  sdk->DeactivateUserAsync();
  EXPECT_THAT(events.Await(4),
              ElementsAre("in ", "in User is already activated", "out ", "out User is not activated"));
}

TEST_F(SdkImplTest, GivesCallersOnSeveralThreadsTheirOwnAnswers) {
  // Answers at once with the flag it was given. The event doesn't say whose request it belongs to,
  // so a caller that picked up the other thread's answer would see the wrong flag.
  ON_CALL(*cloud_, submit_feedback).WillByDefault([&](bool satisfied, const auto&) {
    cloud_->events->feedback_event_notify({satisfied});
  });
  const auto sdk = Create();
  const auto submit = [&](bool satisfied) {
    for (int i = 0; i < 100; ++i) EXPECT_EQ(sdk->SubmitFeedback(satisfied, "").success, satisfied);
  };
  // Declared last, so that it is joined before the lambda and the SDK that it uses are gone.
  const std::jthread other(submit, false);
  submit(true);
}

TEST_F(SdkImplTest, KeepsALoginThatOvertookTheNewsOfAnEarlierSession) {
  support::Received<std::string> events;
  params_.events.activation_notify = [&](const auto&) { events.Add("in"); };
  params_.events.deactivation_notify = [&](const auto&) { events.Add("out"); };
  // Tells of an older session's login and logout before it returns the new login. If the SDK
  // thread finds the user active already, the old login raises overtaken_sessions_ from 0 to 1,
  // and the old logout takes it back to 0 and leaves the new session alone.
  ON_CALL(*cloud_, activate_api_key).WillByDefault([&](const auto&) {
    cloud_->events->activation_event_notify(cloud_->login);
    cloud_->events->deactivation_event_notify({{true}});
    return cloud_->login;
  });
  const auto sdk = CreateAndLogIn();
  EXPECT_THAT(events.Await(2), ElementsAre("in", "out"));
  // This logout is a real one. Were the count still 1, it would only lower it and the user would
  // stay active, and the next call wouldn't be refused.
  EXPECT_TRUE(sdk->DeactivateUser().success);
  EXPECT_TRUE(Refused(sdk->DeactivateUser(), "User is not activated"));
}

TEST_F(SdkImplTest, AnswersInsideCallbacksWithoutWaiting) {
  std::shared_ptr<SdkImpl> sdk;
  support::Received<std::string> answers;
  params_.events.activation_notify = [&](const auto&) {
    // The answer would arrive on this very thread, so a call that waited for it would never
    // return. The asynchronous logout below is allowed.
    answers.Add(sdk->DeactivateUser().message);
    answers.Add(sdk->CachedActivateUser().result.message);
    answers.Add(sdk->SubmitFeedback(true, "").success ? "sent" : "not sent");
    sdk->DeactivateUserAsync();
  };
  params_.events.deactivation_notify = [&](const auto&) {
    // A login by API key waits for no event and so works even here. It isn't refused as a second
    // login, because the session is ended before the host is told of the logout.
    answers.Add(sdk->ActivateApiKey("key").success ? "again" : "never again");
    try {
      // Throws before the factory runs, so it doesn't matter that the cloud half has been moved
      // out already.
      Create();
    } catch (const std::runtime_error& error) {
      answers.Add(error.what());
    }
  };
  sdk = Create();
  sdk->ActivateUserAsync("g", "u", false);
  const std::string not_here = "Synchronous call on the SDK thread";
  EXPECT_THAT(answers.Await(5), ElementsAre(not_here, not_here, "not sent", "again",
                                            "An SDK can't be created inside a callback"));
}

TEST_F(SdkImplTest, LetsNoCallbackOfAProcessorWaitForTheSdkThread) {
  support::Received<std::string> answers;
  const auto sdk = CreateAndLogIn();
  attributes_.audio_attributes.audio_pipeline_state_notify = [&](PipelineState) {
    answers.Add(sdk->DeactivateUser().message);
    answers.Add(sdk->ActivateApiKey("key").message);
    answers.Add(sdk->StartSpeakerEnrollment("mic-1", VoicePersonalisationType::Manual).message);
  };
  const auto processor = sdk->CreateAudioProcessor(attributes_);
  // Two states with three answers each. Two of these calls would work on the SDK thread, but here
  // they would have to wait for it.
  EXPECT_THAT(answers.Await(6), Each("Synchronous call inside a callback"));
}

TEST_F(SdkImplTest, RefusesProcessors) {
  const auto sdk = Create();
  // Applies one change to a fresh copy of valid attributes, so that the cases don't add up. It
  // also checks for each that a missing processor and a reason come together.
  const auto refusal = [&](const auto& change) {
    ProcessorAttributes attributes = attributes_;
    change(attributes);
    ProcessorRefusal refusal;
    const auto processor = sdk->CreateAudioProcessor(attributes, refusal);
    EXPECT_EQ(processor == nullptr, refusal != ProcessorRefusal::kNone);
    return refusal;
  };
  const auto nothing = [](auto&) {};
  const auto translate = [](auto& attributes) {
    // A model name and a translation exclude each other; the same configuration with the name left
    // in is among the wrong ones below.
    attributes.audio_attributes.model_name.clear();
    attributes.lt_config.emplace();
  };
  const auto transcribe = [](auto& attributes) {
    attributes.asr_attributes = {.callback_ = [](TextFrame&&) {}};
  };
  EXPECT_EQ(refusal(nothing), ProcessorRefusal::kNotActivated);
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  EXPECT_EQ(refusal(nothing), ProcessorRefusal::kNone);
  EXPECT_EQ(refusal(translate), ProcessorRefusal::kNone);
  using Wrong = std::function<void(ProcessorAttributes&)>;
  for (const Wrong& wrong : {
           Wrong([](auto& attributes) { attributes.audio_attributes.channels = 0; }),
           Wrong([](auto& attributes) { attributes.audio_attributes.channels = 3; }),
           Wrong([](auto& attributes) { attributes.audio_attributes.sampling_rate = 0; }),
           Wrong([](auto& attributes) { attributes.audio_attributes.model_name.clear(); }),
           Wrong([](auto& attributes) { attributes.lt_config.emplace(); }),
           Wrong([](auto& attributes) { attributes.asr_attributes.emplace(); }),  // without a callback
           Wrong([&](auto& attributes) {
             transcribe(attributes);
             translate(attributes);
           }),
           Wrong([&](auto& attributes) {
             transcribe(attributes);
             attributes.audio_attributes = {.model_name = "stt", .cloud_inferencing = false};
           }),
       }) {
    EXPECT_EQ(refusal(wrong), ProcessorRefusal::kInvalidAttributes);
  }
  EXPECT_EQ(refusal([](auto& attributes) { attributes.audio_attributes.cloud_inferencing = false; }),
            ProcessorRefusal::kFailed);  // no model file
  EXPECT_EQ(refusal(transcribe), ProcessorRefusal::kFailed);
  ON_CALL(*cloud_, get_entitled_models).WillByDefault(Return(std::nullopt));
  EXPECT_EQ(refusal(nothing), ProcessorRefusal::kFailed);  // an outage, which takes no model from the user
  // An empty list is an answer, namely that the user has no models. The missing list above is
  // none, and so isn't taken as a lack of rights.
  ON_CALL(*cloud_, get_entitled_models).WillByDefault(Return(std::vector<xlink::EntitledModel>()));
  EXPECT_EQ(refusal(nothing), ProcessorRefusal::kNotEntitled);
  EXPECT_EQ(refusal(transcribe), ProcessorRefusal::kNotEntitled);
  // Names no supported models and so takes away the translation that the login had granted. It is
  // handled on the SDK thread some time later, hence the loop until the first refusal.
  cloud_->events->heartbeat_event_notify({});
  while (refusal(translate) == ProcessorRefusal::kNone) std::this_thread::yield();
  EXPECT_EQ(refusal(translate), ProcessorRefusal::kNotEntitled);
}

TEST_F(SdkImplTest, TellsWhyItCantStart) {
  const auto create = [&] {
    // The cloud half is made in the constructor before the services and the thread, so a failure
    // there leaves neither of them to stop. Its text becomes the exception's.
    SdkImpl::Create(params_, {[](const auto&) { return talvo_sdk::Unexpected<std::string>("bad file"); }});
  };
  EXPECT_THAT(create, testing::ThrowsMessage<std::runtime_error>("bad file"));
}

// ---- Ends ------------------------------------------------------------------------------------------------

class EndTest : public SdkImplTest {
 protected:
  // When this returns, whatever was let go of has ended.
  void ExpectEnd() {
    // An end that begins inside a callback is completed elsewhere, after the callback. Tests
    // therefore wait until the pointer was dropped before they come here, or there might be no end
    // to await yet.
    AwaitEnds();
    EXPECT_TRUE(cloud_life_.expired());
  }

  // Doesn't keep the cloud half alive, but tells whether it still is, which cloud_ can't once the
  // SDK may be gone.
  const std::weak_ptr<void> cloud_life_ = cloud_->life;
  std::shared_ptr<SdkImpl> sdk_;
  std::unique_ptr<IAudioProcessor> processor_;
};

TEST_F(EndTest, OnTheSdkThread) {
  support::Event dropped;
  int calls = 0;
  params_.events.activation_notify = [&](const auto&) {
    ++calls;
    // Sent while the SDK still holds the cloud half. The event can only wait in the queue, as the
    // SDK thread is busy here, and the reset stops the dispatcher before its turn comes.
    cloud_->events->activation_event_notify({});  // comes too late
    sdk_.reset();
    dropped.set();
  };
  sdk_ = Create();
  sdk_->ActivateUserAsync("g", "u", false);
  ASSERT_TRUE(dropped.wait());
  ExpectEnd();
  // A plain int is enough, because the SDK thread has ended by now.
  EXPECT_EQ(calls, 1);
}

TEST_F(EndTest, InTheFirstOfTheCallbacksOfALogout) {
  support::Received<std::string> events;
  params_.events.device_in_use_notify = [&](const DeviceInUseData& use) {
    // The logout frees both devices and would then tell of itself. Dropping the SDK in the first
    // of these callbacks must suppress the other two, so a single "free" is expected and no "out".
    if (!use.in_use) sdk_.reset();
    events.Add(use.in_use ? "used" : "free");
  };
  params_.events.deactivation_notify = [&](const auto&) { events.Add("out"); };
  PlayDevices();
  sdk_ = CreateAndLogIn();
  for (const bool is_mic : {true, false}) platform_.Report({is_mic, AudioDeviceState::Active, 7, "phone"});
  ASSERT_EQ(events.Await(2).size(), 2U);
  sdk_->DeactivateUserAsync();
  ASSERT_TRUE(events.AwaitValue("free"));
  ExpectEnd();
  EXPECT_THAT(events.All(), ElementsAre("used", "used", "free"));
}

TEST_F(EndTest, InACallbackOfAProcessor) {
  support::Event created, dropped;
  attributes_.audio_attributes.audio_pipeline_state_notify = [&](PipelineState) {
    // The state may be reported before CreateAudioProcessor() has returned and processor_ is set,
    // so this waits for the test's thread. A later state finds the SDK dropped and leaves.
    if (!created.wait() || !sdk_) return;
    sdk_.reset();
    processor_.reset();
    dropped.set();
  };
  sdk_ = CreateAndLogIn();
  processor_ = sdk_->CreateAudioProcessor(attributes_);
  created.set();
  ASSERT_TRUE(dropped.wait());
  ExpectEnd();
}

TEST_F(EndTest, WithTheCallbackThatHeldTheLastPointer) {
  sdk_ = CreateAndLogIn();
  // The callback owns an SDK whose processor owns the callback. This is no cycle, because the SDK
  // knows its processors by weak pointers only.
  attributes_.audio_attributes.audio_pipeline_state_notify = [sdk = sdk_](PipelineState) {};
  processor_ = sdk_->CreateAudioProcessor(attributes_);
  // Drops the fixture's copy of the callback, which would otherwise keep the SDK alive to the end
  // of the test.
  attributes_ = {};
  sdk_.reset();
  EXPECT_FALSE(cloud_life_.expired());
  // Destroys the callback and with it the last pointer, so the SDK ends as a consequence of its
  // own processor's end.
  processor_.reset();
  ExpectEnd();
}

TEST_F(EndTest, WhileOthersWaitForAnswersThatNeverCome) {
  support::Event login_began, feedback_began, key_began, stopped;
  ON_CALL(*cloud_, request_stop).WillByDefault([&] { stopped.set(); });
  ON_CALL(*cloud_, activate_user).WillByDefault([&] { login_began.set(); });
  ON_CALL(*cloud_, submit_feedback).WillByDefault([&] { feedback_began.set(); });
  // Unlike the other two, which return and leave the caller waiting for an event, this one blocks
  // inside the cloud half. Only request_stop() frees it, so RequestStop() has to come before
  // Stop() waits for the threads inside.
  ON_CALL(*cloud_, activate_api_key).WillByDefault([&](const auto&) {
    key_began.set();
    stopped.wait();
    return xlink::ActivationEventData();
  });
  sdk_ = Create();
  // A plain reference, so that sdk_ stays the only owner. The threads rely on the gate, which
  // holds back the deletion while they are inside.
  SdkImpl& sdk = *sdk_;
  auto login = std::async([&] { return sdk.ActivateUser("g", "u", false).result.success; });
  auto feedback = std::async([&] { return sdk.SubmitFeedback(true, "").success; });
  auto key = std::async([&] { return sdk.ActivateApiKey("key").success; });
  // All three must be inside before the reset; one that came later would call an object that is
  // gone.
  ASSERT_TRUE(login_began.wait() && feedback_began.wait() && key_began.wait());
  sdk_.reset();
  EXPECT_FALSE(login.get() || feedback.get() || key.get());
  ExpectEnd();
}

}  // namespace
}  // namespace talvo
