// What a request loads, stores and reports, with real engines and small model files.
#include "control/models/synthesizer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ostrell/test_hooks.h"
#include "support/engine_bench.h"

namespace talvo::control {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr int kEverything = kEnableChanged | kGenderChanged | kDeviceChanged | kModelChanged;

SynthesisParams Translation(const std::string& language_out, bool enable = true) {
  return {.enable = enable, .model = kLt, .lt_config = LanguageTranslationConfig{"en-US", language_out}};
}

TEST(Synthesizer, DoesOnlyWhatTheDifferenceCallsFor) {
  EngineBench bench({"OB-NC1.0", "IB-NC1.0", "AT4.0.BASE.US"});
  const struct {
    const char* what;
    SynthesisParams request;
    int mask;
    std::vector<std::string> loads;
  } steps[] = {
      {"the first", {.enable = true, .device = "laptop"}, kEverything, {"NC out 1.0"}},
      {"the same", {.enable = true, .device = "laptop"}, 0, {}},
      {"off", {.device = "laptop"}, kEnableChanged, {}},
      {"a voice, which noise has not",
       {.device = "laptop", .gender = VoiceType::Feminine},
       kGenderChanged,
       {}},
      {"a device", {.device = "headset", .gender = VoiceType::Feminine}, kDeviceChanged, {}},
      {"a product",
       {.enable = true, .model = kAt, .device = "headset", .gender = VoiceType::Feminine},
       kEnableChanged | kModelChanged,
       {"AT out 4.0"}},
      {"a voice", {.enable = true, .model = kAt, .device = "headset"}, kGenderChanged, {"AT out 4.0"}},
      {"the other direction", {.device = "speaker", .is_mic = false}, kEverything, {"NC in 1.0"}},
      {"whose voice doesn't count",
       {.device = "speaker", .gender = VoiceType::Feminine, .is_mic = false},
       0,
       {}},
  };
  for (const auto& [what, request, mask, loads] : steps) {
    SCOPED_TRACE(what);
    EXPECT_EQ(bench.Synthesis(request), mask);
    EXPECT_EQ(std::exchange(bench.loads, {}), loads);
    EXPECT_THAT(std::exchange(bench.states, {}), SizeIs(1));
    EXPECT_EQ(bench[request.is_mic].engine->IsSynthesisEnabled(), request.enable);
    EXPECT_EQ(bench[request.is_mic].engine->GetCurrentDevice(request.is_mic), request.device);
  }
  EXPECT_EQ(bench[kMic].loaded_key, "at_masculine_vi_n_vad");
}

TEST(Synthesizer, ReportsTheLoginsProductAsSwitchedOffByAFirstRequestForAnother) {
  EngineBench bench({"OB-NC1.0", "AT4.0.BASE.US"});
  bench->directions().SetSupportedModelTypes({kAt}, true);
  bench.device_active = true;
  bench.Synthesis({.enable = true, .device = "headset", .context = SynthesisContext::User});
  const engine_state::EngineStateData& report = bench.states.at(0);
  EXPECT_EQ(report.atEnabledStatus.value().reason, "user_manual_disable");
  EXPECT_EQ(report.atEnabledStatus->modelInUse, "4.0");
  EXPECT_EQ(report.ncEngagedStatus, true);
  EXPECT_EQ(report.hardwareState.value().mic.value().connectionType, "USB");
}

TEST(Synthesizer, LoadsNoProductThatTheUserLacks) {
  EngineBench bench({"OB-NC1.0", "SE1.0"});
  bench->directions().SetSupportedModelTypes({}, true);
  bench.Synthesis({.enable = true});
  EXPECT_EQ(bench.Synthesis({.enable = true, .model = kSe}), 0);
  bench->directions().Stop();
  bench.Synthesis({.enable = true, .model = kSe});
  EXPECT_EQ(bench[kMic].in_use_model_type, kNc);
  EXPECT_EQ(bench[kMic].loaded_key, "snc_model");
}

TEST(Synthesizer, RefusesARequestWhoseModelDoesNotLoad) {
  EngineBench bench({"OB-NC3.0"});
  EXPECT_EQ(bench.Synthesis({.enable = true}), 0);
  EXPECT_FALSE(bench[kMic].synthesis_state);
  EXPECT_FALSE(bench[kMic].engine->IsSynthesisEnabled());
  EXPECT_THAT(bench.loads, IsEmpty());
  EXPECT_THAT(bench.states, IsEmpty());
}

TEST(Synthesizer, ReplacesAVanishedFileUnlessItIsAnAccent) {
  EngineBench bench({"OB-NC1.0", "OB-NC2.0", "AT3.9.BASE.US", "AT4.0.BASE.US"});
  for (const char* name : {"OB-NC2.0", "AT4.0.BASE.US"}) remove(bench.File(bench.params.models_dir, name));
  EXPECT_EQ(bench.Synthesis({.enable = true}), kEverything);
  EXPECT_EQ(bench.Synthesis({.enable = true, .model = kAt}), 0);
  EXPECT_THAT(bench->model_keys().GetModelVersions(), ElementsAre(testing::Pair(kNc, "1.0")));
  remove(bench.File(bench.params.models_dir, "OB-NC1.0"));
  EXPECT_EQ(bench.Synthesis({.enable = true}), 0);
  EXPECT_THAT(bench.loads, ElementsAre("NC out 1.0"));
  EXPECT_THAT(bench.missing, ElementsAre("file", "file", "AT", "file"));
}

TEST(Synthesizer, FollowsTheMicrophonesClassButNotDuringACall) {
  EngineBench bench({"SE1.0"});
  bench.Synthesis({.enable = true, .model = kSe, .device = "laptop"});
  bench.events.clear();
  EXPECT_EQ(bench.Synthesis({.enable = true, .model = kSe, .device = "headset"}), kDeviceChanged);
  EXPECT_EQ(bench[kMic].loaded_key, "se_vi_n_vad");
  const std::string keys =
      R"("change":"outbound","outboundKey":"se_vi_n_vad","inboundKey":"se_st_vad_with_rt"})";
  EXPECT_THAT(std::exchange(bench.events, {}),
              ElementsAre("SeKeyChangeEvent {" + keys,
                          R"(ModelKeyChangeEvent {"modelType":"SpeechEnhancement",)" + keys));

  bench.SetCall(true);
  bench.Synthesis({.enable = true, .model = kSe, .device = "laptop"});
  EXPECT_EQ(bench[kMic].loaded_key, "se_vi_n_vad");
  bench.SetCall(false);
  EXPECT_EQ(bench[kMic].loaded_key, "se_vi_g_vad");
  EXPECT_EQ(bench.events.back(), R"(ModelSwitchEvent {"Flow":"SE_OUT","FileName":"SE1.0.ONNX.hdf5"})");
}

TEST(Synthesizer, OpensUpdatesAndEndsATranslation) {
  EngineBench bench({});
  const auto asked_language = [] { return remote::test::LastAudioParams().language.value().language_out; };
  EXPECT_EQ(bench.Synthesis(Translation("")), 0) << "both languages are needed to switch it on";
  EXPECT_EQ(bench.Synthesis({.model = kLt}), kEverything);
  EXPECT_EQ(bench.Synthesis(Translation("es-ES")), kEnableChanged);
  EXPECT_EQ(asked_language(), "es-ES");

  bench.PretendRunning(kMic);
  bench.states.clear();
  EXPECT_EQ(bench.Synthesis(Translation("fr-FR")), kLanguageChanged);
  EXPECT_EQ(asked_language(), "es-ES") << "the session goes on";
  ASSERT_THAT(bench.states, SizeIs(1));
  EXPECT_EQ(to_json(engine_state::EngineState{bench.states[0]}),
            R"({"eventType":"ENDPOINT_STATE","states":{"ltLanguages":{"source":"en-US","target":"fr-FR"}}})");

  bench.Synthesis(
      {.enable = true, .model = kSe});  // refused, so that the remote converter stays the active one
  EXPECT_TRUE(bench[kMic].engine->IsPipelineStopped());
  EXPECT_FALSE(bench[kMic].engine->UpdateLanguageConfig({"en-US", "de-DE"}))
      << "there is no session any more";
}

}  // namespace
}  // namespace talvo::control
