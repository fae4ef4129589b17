// Sessions with the stand-in for the client library, which halves the sound while it is connected.
#include "audio/remote/voice_converter_remote.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "audio/remote/remote_sdk_wrapper.h"
#include "ostrell/test_hooks.h"
#include "support/engine_log.h"
#include "support/event.h"
#include "support/received.h"

namespace talvo {
namespace {

using remote::ProcessorState;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

constexpr std::size_t kBlock = 480;
constexpr const char* kEndpoint = "sip.example.com";

class RemoteTest : public ::testing::Test {
 protected:
  // Only these two products get an endpoint here. ReportsASessionThatCannotOpen relies on speech
  // enhancement having none.
  RemoteTest() { wrapper_.UpdateRemoteInferencingSettings({.at = {{kEndpoint}}, .nc = {{kEndpoint}}}); }
  ~RemoteTest() override {
    // Runs after the members of a derived fixture are gone, so converter_ has closed its session
    // before the client is cleaned up.
    wrapper_.Cleanup();
    // The wrapper is one instance for the whole process, so endpoints left in it would reach the
    // next test.
    wrapper_.UpdateRemoteInferencingSettings({});
  }

  // An empty ml_model_key makes a configuration whose model name isn't known yet, which holds the
  // session back.
  static ModelLoadConfig Voice(ModelType type, std::string ml_model_key = "nc_key") {
    return ModelLoadConfig::ForModel(DeviceType::Microphone, type, 50, true,
                                     {.ml_model_key = std::move(ml_model_key),
                                      .speaker_embedding = "AAAA",
                                      .use_pcm16 = true,
                                      .feature_key = "key",
                                      .feature_name = "name"});
  }
  static ModelLoadConfig Translation(DeviceType device) {
    return ModelLoadConfig::ForLanguageTranslation(
        device, 20, true,
        {.language_in = "en-US", .language_out = "es-ES", .voice_type = VoiceType::Feminine});
  }

  // What comes out for a block of ones.
  static std::vector<float> Convert(VoiceConverterRemote& converter) {
    converter.ProcessSamples(true, std::vector<float>(kBlock, 1));
    std::vector<float> out(kBlock);
    // As much is asked for as was just pushed, so the converter has to have a whole block ready at
    // once, with or without a session.
    EXPECT_TRUE(converter.GetProcessedSamples(true, out));
    return out;
  }

  RemoteSDKWrapper& wrapper_ = RemoteSDKWrapper::GetInstance();
  // Belongs to the base so that it outlives converter_ in the derived fixture, whose callback adds
  // to it.
  support::Received<PipelineState> states_;
};

class VoiceConverterRemoteTest : public RemoteTest {
 protected:
  VoiceConverterRemoteTest() {
    converter_.SetCallbacks(
        {.pipeline_state = [this](PipelineState state, DeviceType) { states_.Add(state); }});
  }

  VoiceConverterRemote converter_{DeviceType::Microphone, "/tmp", 48000};
};

TEST_F(VoiceConverterRemoteTest, OpensASessionWhenModelNameAndMicrophoneAreThere) {
  converter_.LoadUnifiedModel(Voice(ModelType::NoiseCancellation, ""));
  converter_.SetTalvoMicStatus(true);
  // The microphone is engaged but the model has no name, so no session opens and the ones come
  // back as they were.
  EXPECT_THAT(Convert(converter_), Each(1));

  converter_.UpdatePendingRemoteConfig(Voice(ModelType::NoiseCancellation));
  EXPECT_THAT(states_.Await(2), ElementsAre(PipelineState::TRYING, PipelineState::RUNNING));
  EXPECT_THAT(Convert(converter_), Each(0.5F));

  converter_.SetTalvoMicStatus(false);
  EXPECT_THAT(Convert(converter_), Each(1));
  // Engaging is enough to open the session again, because the configuration stays pending while
  // the microphone is off.
  converter_.SetTalvoMicStatus(true);
  // Two reports came from the first opening, and two more are due from the second.
  states_.Await(4);
  EXPECT_THAT(Convert(converter_), Each(0.5F));
  converter_.UnloadModel();
  EXPECT_THAT(Convert(converter_), Each(1));
}

TEST_F(VoiceConverterRemoteTest, TellsTheServersWhatAVoiceProductNeeds) {
  // The provider calls back into the wrapper. If the wrapper held an ordinary mutex while asking
  // it, the test would hang here.
  wrapper_.SetAuthContextProvider([this] {
    wrapper_.GetSipEndpointForModel(ModelType::NoiseCancellation);  // takes the wrapper's lock
    return AuthContext{.group_id = "g", .access_token = "t"};
  });
  // With the microphone engaged first, each load below opens its session before it returns, so the
  // parameters can be read right after it.
  converter_.SetTalvoMicStatus(true);
  for (const ModelType type : {ModelType::NoiseCancellation, ModelType::AccentTranslation}) {
    converter_.LoadUnifiedModel(Voice(type));
    const remote::AudioParams params = remote::test::LastAudioParams();
    EXPECT_EQ(params.model, "nc_key");
    EXPECT_EQ(params.endpoint, kEndpoint);
    EXPECT_EQ(params.sample_rate, 48000U);
    EXPECT_TRUE(params.use_pcm16);
    // The match is exact: a parameter too many fails as surely as a missing one.
    EXPECT_THAT(params.params,
                UnorderedElementsAre(Pair("group_id", "g"), Pair("access_token", "t"),
                                     Pair("speaker_embedding", "AAAA"), Pair("feature_key", "key"),
                                     Pair("feature_name", "name"), Pair("parent_feature_key", "")));
    EXPECT_EQ(params.jitter_buffer.has_value(), type == ModelType::AccentTranslation);
  }
}

TEST_F(VoiceConverterRemoteTest, TellsTheServersWhatATranslationNeeds) {
  wrapper_.UpdateLtParams({.glossary_list = {"foo", "bar"}, .sip_endpoint = "sip.translation"});
  converter_.LoadUnifiedModel(Translation(DeviceType::Microphone));
  const remote::AudioParams params = remote::test::LastAudioParams();
  EXPECT_EQ(params.endpoint, "sip.translation");
  ASSERT_TRUE(params.language);
  // The direction follows from the microphone as the device, and the voice from
  // VoiceType::Feminine. Both are set in Translation().
  EXPECT_THAT(params.language->params,
              UnorderedElementsAre(
                  Pair("direction", "outbound"), Pair("voice_id", "default_feminine"),
                  Pair("glossary_list", "Zm9v,YmFy"), Pair("is_lt_data_sharing_enabled", "false"),
                  Pair("display_translation_latency", "false"), Pair("hide_output_text_boundary", "true")));
  EXPECT_TRUE(converter_.UpdateLanguageConfig({.language_in = "en-US", .language_out = "fr-FR"}));
  converter_.SetTalvoMicStatus(false);  // doesn't concern translations
  EXPECT_THAT(states_.Await(2), ElementsAre(PipelineState::TRYING, PipelineState::RUNNING));
  // Still halved, so neither the new language nor the disengaged microphone has ended the session.
  EXPECT_THAT(Convert(converter_), Each(0.5F));
  converter_.UnloadModel();
  // Without a session there is nothing to update, which the return value tells.
  EXPECT_FALSE(converter_.UpdateLanguageConfig({}));
}

TEST_F(VoiceConverterRemoteTest, ReportsASessionThatCannotOpen) {
  remote::test::RefuseNextSession();
  // Uses up the refusal, which holds for one session only. The next line throws for its own
  // reason.
  EXPECT_THROW(converter_.LoadUnifiedModel(Translation(DeviceType::Speaker)), std::runtime_error);
  EXPECT_THROW(converter_.LoadUnifiedModel({.synth_enabled = true}), std::runtime_error);  // without a model

  converter_.SetTalvoMicStatus(true);
  remote::test::RefuseNextSession();
  // The same refusal doesn't throw for a voice product. It is reported as NOT_RUNNING, with no
  // TRYING before it.
  converter_.LoadUnifiedModel(Voice(ModelType::NoiseCancellation));
  EXPECT_THAT(states_.Await(1), ElementsAre(PipelineState::NOT_RUNNING));
  converter_.LoadUnifiedModel(Voice(ModelType::SpeechEnhancement));  // has no endpoint
  EXPECT_THAT(states_.Await(2), ElementsAre(PipelineState::NOT_RUNNING, PipelineState::NOT_RUNNING));
  EXPECT_THAT(Convert(converter_), Each(1));

  converter_.UpdatePendingRemoteConfig(Voice(ModelType::NoiseCancellation));
  // Two failures were reported so far; TRYING and RUNNING make four.
  EXPECT_EQ(states_.Await(4).back(), PipelineState::RUNNING);
}

TEST_F(VoiceConverterRemoteTest, PassesReportsOn) {
  support::Received<std::string> reports;
  // The callbacks are handed over as one set, so the one for the state is given again beside the
  // new ones.
  converter_.SetCallbacks({.pipeline_state = [&](PipelineState state, DeviceType) { states_.Add(state); },
                           .transcript = [&](const std::string& text, DeviceType) { reports.Add(text); },
                           .language_route =
                               [&](const LanguageRouteData& route, DeviceType) {
                                 reports.Add(fmt::format("{}>{} {} {}", route.lang_in, route.lang_out,
                                                         route.utterance_idx, route.is_final));
                               },
                           .speech_latency =
                               [&](const SpeechLatencyData& latency, DeviceType device) {
                                 reports.Add(fmt::format("{} {} {} {}", latency.utterance_idx,
                                                         latency.ttfs_ms, latency.tals_ms,
                                                         GetEnumName(device)));
                                 // Thrown after the report is noted. That "last" still arrives
                                 // below shows that a failing callback doesn't stop later reports.
                                 throw std::runtime_error("the host failed");
                               }});
  converter_.LoadUnifiedModel(Translation(DeviceType::Speaker));

  remote::test::ReportTranscript("{}");
  // This report and the next two are dropped: the first isn't JSON, the second lacks the key, and
  // the third has a number where text belongs.
  remote::test::ReportLanguageRoute("no JSON");
  remote::test::ReportLanguageRoute("{}");
  remote::test::ReportLanguageRoute(R"({"language_route_chosen": {"lang_in": 1}})");
  remote::test::ReportLanguageRoute(R"({"language_route_chosen": {"lang_in": "en"}})");
  remote::test::ReportSpeechLatency(R"({"speech_latency": {"utterance_idx": 2, "ttfs_ms": 1.5}})");
  remote::test::ReportTranscript("last");
  // Fields that weren't sent take their defaults: the route with only lang_in gives "en> 0 false",
  // and the missing tals_ms gives 0. The device is the converter's own, Microphone, and not the
  // Speaker of the loaded configuration.
  EXPECT_THAT(reports.Await(4), ElementsAre("{}", "en> 0 false", "2 1.5 0 Microphone", "last"));

  remote::test::ReportState(ProcessorState::Failed, "no line");
  remote::test::ReportState(ProcessorState::Disconnected);
  // A value outside the enumeration must come out as UNKNOWN, while Failed and Disconnected both
  // become NOT_RUNNING.
  remote::test::ReportState(static_cast<ProcessorState>(7));
  EXPECT_THAT(states_.Await(5),
              ElementsAre(PipelineState::TRYING, PipelineState::RUNNING, PipelineState::NOT_RUNNING,
                          PipelineState::NOT_RUNNING, PipelineState::UNKNOWN));
}

TEST(RemoteReports, LogWhyAReportWasDroppedButNotWhatWasSaid) {
  const support::EngineLog log;
  RemoteReports reports(DeviceType::Speaker);
  // The exception carries the transcript as its message, so a log line that quoted the exception
  // would give away what was said.
  reports.SetCallbacks(
      {.transcript = [](const std::string& text, DeviceType) { throw std::runtime_error(text); },
       .language_route = [](const LanguageRouteData&, DeviceType) {}});
  reports.OnTranscript("my name is john");
  reports.OnLanguageRoute("{}");
  EXPECT_THAT(log.Text(), HasSubstr("error: VoiceConverterRemote: Exception in transcript callback: "));
  EXPECT_THAT(log.Text(), Not(HasSubstr("john")));
  EXPECT_THAT(log.Text(), HasSubstr("key 'language_route_chosen' not found"));
}

// The servers send as much as they have, and a frame may last a tenth of a second.
TEST_F(VoiceConverterRemoteTest, GoesOnAfterLessThanAFrameHasCome) {
  converter_.LoadUnifiedModel(Translation(DeviceType::Speaker));
  // 7 blocks are 3360 samples or 70 ms, less than the 4800 samples of a frame. Each round below
  // pushes and pulls a full frame, so this uneven lead stays in the buffer throughout.
  converter_.ProcessSamples(true, std::vector<float>(7 * kBlock));
  std::vector<float> frame(10 * kBlock);
  for (int i = 0; i < 10; ++i) {
    converter_.ProcessSamples(true, frame);
    EXPECT_TRUE(converter_.GetProcessedSamples(true, frame)) << i;
  }
}

TEST_F(VoiceConverterRemoteTest, LaysTheTranslationOverTheVoice) {
  ModelLoadConfig config = Translation(DeviceType::Speaker);
  config.language_config->crossfade = {.activity_threshold = 0.1F, .lo_gain = 0.5F, .ducking_level = 0.25F};
  converter_.LoadUnifiedModel(config);
  states_.Await(2);
  // The translation arrives as 0.5, above the threshold of 0.1, so the voice is ducked: 1 * 0.5
  // (lo_gain) * 0.25 (ducking_level) = 0.125, and the sum is 0.625.
  EXPECT_THAT(Convert(converter_), Each(0.5F + 0.25F * 0.5F));
  remote::test::ReportState(ProcessorState::Disconnected);
  states_.Await(3);
  // With no translation there is no ducking, and the voice alone remains at lo_gain: 1 * 0.5.
  EXPECT_THAT(Convert(converter_), Each(0.5F));
}

TEST_F(RemoteTest, ACallbackMayDestroyTheConverter) {
  auto converter = std::make_unique<VoiceConverterRemote>(DeviceType::Microphone, "/tmp", 48000);
  support::Event ready, destroyed;
  converter->SetCallbacks({.pipeline_state = [&](PipelineState state, DeviceType) {
    if (state != PipelineState::RUNNING) return;
    // Holds the callback until LoadUnifiedModel has returned. Otherwise the converter could be
    // destroyed while its own method still runs.
    ready.wait();
    converter.reset();
    // Reached only if the destructor returns although it was called from within a callback, rather
    // than waiting for that callback to end.
    destroyed.set();
  }});
  converter->LoadUnifiedModel(Translation(DeviceType::Speaker));
  ready.set();
  EXPECT_TRUE(destroyed.wait());
}

TEST_F(RemoteTest, TheClientStartsOnceWhileOthersAsk) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // Each thread asks until the client is up, and Initialize has to give true even to those that
    // come while another thread is starting it.
    threads.emplace_back([&] {
      while (!wrapper_.IsInitialized()) EXPECT_TRUE(wrapper_.Initialize("/tmp"));
    });
  }
  for (std::thread& thread : threads) thread.join();
  const auto client = wrapper_.GetSDK();
  EXPECT_TRUE(wrapper_.Initialize("/tmp"));
  EXPECT_EQ(wrapper_.GetSDK(), client);
  wrapper_.Cleanup();
  EXPECT_FALSE(wrapper_.GetSDK());
}

TEST_F(RemoteTest, DevicesMayUseTheServersOnceTheConfigurationIsLoaded) {
  // An earlier test in the same process may have loaded the configuration already, so the two
  // answers are compared with each other and not with a fixed value.
  EXPECT_EQ(wrapper_.IsRemoteInferenceEnabled(DeviceType::Speaker), wrapper_.IsConfigLoaded());
  // A directory that doesn't exist still counts as loaded, and the Cleanup that follows doesn't
  // undo it.
  EXPECT_TRUE(wrapper_.LoadConfig("/no/such/directory"));
  wrapper_.Cleanup();
  EXPECT_TRUE(wrapper_.IsRemoteInferenceEnabled(DeviceType::Speaker));
}

TEST_F(RemoteTest, ProductsWithAnEndpointRunOnTheServers) {
  EXPECT_EQ(wrapper_.Resolve(ModelType::LanguageTranslation), InferenceType::Remote);
  EXPECT_EQ(wrapper_.Resolve(ModelType::AccentTranslation), InferenceType::Remote);
  EXPECT_EQ(wrapper_.Resolve(ModelType::STT), InferenceType::Local);
  // The new settings replace the old ones as a whole: an empty endpoint counts as none, and noise
  // cancellation, no longer mentioned, loses its own.
  wrapper_.UpdateRemoteInferencingSettings({.at = {{""}}});
  EXPECT_EQ(wrapper_.Resolve(ModelType::AccentTranslation), InferenceType::Local);
  EXPECT_EQ(wrapper_.Resolve(ModelType::NoiseCancellation), InferenceType::Local);

  wrapper_.UpdateLtParams({.sip_endpoint = "a"});
  wrapper_.UpdateLtParams({});  // an empty endpoint keeps the last one
  EXPECT_EQ(wrapper_.GetSipEndpointForModel(ModelType::LanguageTranslation), "a");
}

}  // namespace
}  // namespace talvo
