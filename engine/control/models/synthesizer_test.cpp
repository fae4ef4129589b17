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

constexpr Changes kNothing, kEverything{.enable = true, .gender = true, .device = true, .model = true};
constexpr std::nullopt_t kRefused = std::nullopt;

SynthesisParams Translation(const std::string& language_out, bool enable = true) {
  return {.enable = enable, .model = kLt, .lt_config = LanguageTranslationConfig{"en-US", language_out}};
}

TEST(Synthesizer, DoesOnlyWhatTheDifferenceCallsFor) {
  EngineBench bench({"OB-NC1.0", "IB-NC1.0", "AT4.0.BASE.US"});
  const struct {
    const char* what;
    SynthesisParams request;
    Changes changes;
    std::vector<std::string> loads;
  } steps[] = {
      {"the first", {.enable = true, .device = "laptop"}, kEverything, {"NC out 1.0"}},
      {"the same", {.enable = true, .device = "laptop"}, kNothing, {}},
      {"off", {.device = "laptop"}, {.enable = true}, {}},
      {"a voice, which noise has not",
       {.device = "laptop", .gender = VoiceType::Feminine},
       {.gender = true},
       {}},
      {"a device", {.device = "headset", .gender = VoiceType::Feminine}, {.device = true}, {}},
      {"a product",
       {.enable = true, .model = kAt, .device = "headset", .gender = VoiceType::Feminine},
       {.enable = true, .model = true},
       {"AT out 4.0"}},
      {"a voice", {.enable = true, .model = kAt, .device = "headset"}, {.gender = true}, {"AT out 4.0"}},
      {"the other direction", {.device = "speaker", .is_mic = false}, kEverything, {"NC in 1.0"}},
      {"whose voice doesn't count",
       {.device = "speaker", .gender = VoiceType::Feminine, .is_mic = false},
       kNothing,
       {}},
  };
  for (const auto& [what, request, changes, loads] : steps) {
    SCOPED_TRACE(what);
    EXPECT_EQ(bench.Synthesis(request), changes);
    const Direction& direction = bench[DeviceTypeOf(request.is_mic)];
    EXPECT_EQ(std::exchange(bench.loads, {}), loads);
    EXPECT_THAT(std::exchange(bench.states, {}), SizeIs(1));
    EXPECT_EQ(direction.engine->IsSynthesisEnabled(), request.enable);
    EXPECT_EQ(direction.engine->GetCurrentDevice(request.is_mic), request.device);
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
  EXPECT_EQ(bench.Synthesis({.enable = true, .model = kSe}), kNothing);
  bench->directions().Stop();
  bench.Synthesis({.enable = true, .model = kSe});
  EXPECT_EQ(bench[kMic].in_use_model_type, kNc);
  EXPECT_EQ(bench[kMic].loaded_key, "snc_model");
}

TEST(Synthesizer, RefusesARequestWhoseModelDoesNotLoad) {
  EngineBench bench({"OB-NC3.0"});
  EXPECT_EQ(bench.Synthesis({.enable = true}), kRefused);
  EXPECT_FALSE(bench[kMic].synthesis_state);
  EXPECT_FALSE(bench[kMic].engine->IsSynthesisEnabled());
  EXPECT_THAT(bench.loads, IsEmpty());
  EXPECT_THAT(bench.states, IsEmpty());
}

TEST(Synthesizer, ReplacesAVanishedFileUnlessItIsAnAccent) {
  EngineBench bench({"OB-NC1.0", "OB-NC2.0", "AT3.9.BASE.US", "AT4.0.BASE.US"});
  for (const char* name : {"OB-NC2.0", "AT4.0.BASE.US"}) remove(bench.File(bench.params.models_dir, name));
  EXPECT_EQ(bench.Synthesis({.enable = true}), kEverything);
  EXPECT_EQ(bench.Synthesis({.enable = true, .model = kAt}), kRefused);
  EXPECT_THAT(bench->model_keys().GetModelVersions(), ElementsAre(testing::Pair(kNc, "1.0")));
  remove(bench.File(bench.params.models_dir, "OB-NC1.0"));
  EXPECT_EQ(bench.Synthesis({.enable = true}), kRefused);
  EXPECT_THAT(bench.loads, ElementsAre("NC out 1.0"));
  EXPECT_THAT(bench.missing, ElementsAre("file", "file", "AT", "file"));
}

TEST(Synthesizer, FollowsTheMicrophonesClassButNotDuringACall) {
  EngineBench bench({"SE1.0"});
  bench.Synthesis({.enable = true, .model = kSe, .device = "laptop"});
  bench.events.clear();
  EXPECT_EQ(bench.Synthesis({.enable = true, .model = kSe, .device = "headset"}), Changes{.device = true});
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
  EXPECT_EQ(bench.Synthesis(Translation("")), kRefused) << "both languages are needed to switch it on";
  EXPECT_EQ(bench.Synthesis({.model = kLt}), kEverything);
  EXPECT_EQ(bench.Synthesis(Translation("es-ES")), Changes{.enable = true});
  EXPECT_EQ(asked_language(), "es-ES");

  bench.PretendRunning(kMic);
  bench.states.clear();
  EXPECT_EQ(bench.Synthesis(Translation("fr-FR")), Changes{.language = true});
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
