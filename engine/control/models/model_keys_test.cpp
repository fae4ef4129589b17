// Which key each mode and device calls for, and when a new mode reaches a running direction.
#include "control/models/model_keys.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "support/engine_bench.h"

namespace talvo::control {
namespace {

using testing::IsEmpty;
using testing::SizeIs;

// Drives ModelKeys through an EngineBench, which stands in for the engine's owner and records
// loads. The first tests ask for keys directly; the later ones make requests, change a mode and
// look at loaded_key. A reload of an idle direction is merely posted, so these tests call
// RunDispatcher before they expect it, and check what holds before that or after a call or logout.
constexpr VoiceType kFeminine = VoiceType::Feminine, kMasculine = VoiceType::Masculine;

// Covers upper case, empty and unknown modes, and devices of several classes. "at_vi_n_vad_" with
// its last underscore isn't a known mode, so the laptop's microphone decides and the key has
// "_g_"; without the underscore the mode wins over the same device.
TEST(ModelKeys, ResolvesModesByVoiceAndDevice) {
  EngineBench bench({});
  const struct {
    ModelType type;
    const char* mode;
    DeviceType side;
    VoiceType voice;
    const char* device;
    const char* key;
  } cases[] = {
      {kAt, "AT_VI_AUTO", kMic, kFeminine, "headset", "at_feminine_vi_n_vad"},
      {kAt, "at_vi_auto", kMic, kFeminine, "unplugged", "at_feminine_vi_g_vad"},
      {kAt, "", kMic, VoiceType::Unknown, "laptop", "at_masculine_vi_g_vad"},
      {kAt, "at_vi_n_vad_", kMic, kMasculine, "laptop", "at_masculine_vi_g_vad"},
      {kAt, "at_vi_n_vad", kMic, kMasculine, "laptop", "at_masculine_vi_n_vad"},
      {kAt, "AT_ST_VAD", kMic, kFeminine, "headset", "at_feminine_st_vad"},
      {kAt, "at_st_vad_with_rt", kSpeaker, kMasculine, "", "at_masculine_st_vad_with_rt"},
      {kAt, "at_vi_g_vad", kSpeaker, kFeminine, "", "at_feminine_vi_g_vad"},
      {kAt, "at_vi_g_vad_with_rt", kMic, kFeminine, "headset", "at_feminine_vi_g_vad_with_rt"},
      {kAt, "at_feminine_st_vad", kSpeaker, kFeminine, "", "at_masculine_vi_g_vad"},
      {kSe, "se_vi_auto", kMic, kMasculine, "headset", "se_vi_n_vad"},
      {kSe, "", kMic, kMasculine, "speaker", "se_vi_g_vad"},
      {kSe, "se_vi_auto", kSpeaker, kMasculine, "speaker", "se_st_vad_with_rt"},
      {kSe, "SE_ST_VAD", kMic, kMasculine, "headset", "se_st_vad"},
      {kNc, "", kMic, kMasculine, "headset", ""},
  };
  for (const auto& [type, mode, side, voice, device, key] : cases) {
    // The direction that isn't asked gets the mode "other". Were it read by mistake, speech
    // enhancement would return "other" as its key.
    const char *const outbound = IsMic(side) ? mode : "other", *const inbound = IsMic(side) ? "other" : mode;
    // Both products get the mode, though the case asks about one. This also shows that a mode of
    // one product doesn't disturb the other's key.
    bench->model_keys().SetAtParams(outbound, inbound, /*outgoing_at_ability=*/true,
                                    /*incoming_at_ability=*/true);
    bench->model_keys().SetSeParams(outbound, inbound, /*incoming_se_ability=*/true);
    EXPECT_EQ(bench->model_keys().ResolveModelKey(type, side, voice, device), key) << mode;
  }
}

TEST(ModelKeys, BelievesTheListsOfHeadsetsBeforeThePlatform) {
  struct Lists : IHeadsetDetectionService {
    bool LoadHeadsets(const HeadsetLists&, const std::string&) override { return true; }
    bool HasData() const override { return true; }
    // Recognises one name and has no opinion on the rest, so both routes in GetCurrentDeviceClass
    // are taken: the lists' answer and the fallback to the platform's class.
    std::optional<AudioDeviceClass> ClassifyDeviceByName(std::string_view name) const override {
      return name == "Built-in" ? std::optional(AudioDeviceClass::USB) : std::nullopt;
    }
  };
  EngineBench bench({});
  bench->model_keys().headset_detection_ = std::make_unique<Lists>();
  // The laptop counts as near because the lists say so, the headset because the platform does.
  // Without the lists the laptop's microphone gets a "_g_" key, as in the test above.
  for (const char* device : {"laptop", "headset"})
    EXPECT_EQ(bench->model_keys().ResolveModelKey(kSe, kMic, kMasculine, device), "se_vi_n_vad") << device;
}

TEST(ModelKeys, TakesTheKeyOfAnOlderFileOrOfAnOverride) {
  EngineBench bench({"AT3.9.BASE.US"});
  bench.Synthesis({.model = kAt, .gender = kFeminine});
  EXPECT_EQ(bench[kMic].loaded_key, "Feminine");
  bench->ApplyModelConfigOverride(
      R"({"model_configs": [
      {"model_type": "AccentTranslation", "feminine": "Masculine", "provider": "ONNX"}]})");
  // The voice is still feminine, so "Masculine" can have come from the override alone.
  bench.Synthesis({.model = kAt, .gender = kFeminine});
  EXPECT_EQ(bench[kMic].loaded_key, "Masculine");
}

TEST(ModelKeys, ReloadsAnIdleDirectionThatHasTheAbility) {
  EngineBench bench({"AT4.0.BASE.US", "SE1.0"});
  bench.Synthesis({.enable = true, .model = kAt, .gender = kFeminine});
  bench.Synthesis({.enable = true, .model = kSe, .is_mic = false});
  bench.loads.clear();
  // The microphone runs accent translation and gets a new key. The speaker runs speech
  // enhancement, whose ability the next call denies, so its new mode leads to no load. That leaves
  // one load of the two possible.
  bench->model_keys().SetAtParams("at_st_vad", "", true, true);
  bench->model_keys().SetSeParams("", "se_st_vad", false);
  // Nothing may load inside the setter itself; the request waits in the dispatcher.
  EXPECT_THAT(bench.loads, IsEmpty());
  bench.RunDispatcher();
  EXPECT_THAT(bench.loads, SizeIs(1));
  EXPECT_EQ(bench[kMic].loaded_key, "at_feminine_st_vad");
  EXPECT_EQ(bench[kSpeaker].loaded_key, "se_st_vad_with_rt");
}

TEST(ModelKeys, LeavesACallItsKey) {
  EngineBench bench({"SE1.0"});
  bench.Synthesis({.enable = true, .model = kSe});
  bench.SetCall(true);
  bench->model_keys().SetSeParams("se_st_vad", "", true);
  // Shows that the reload wasn't posted: a posted one would run now and change the key in the
  // middle of the call.
  bench.RunDispatcher();
  EXPECT_EQ(bench[kMic].loaded_key, "se_vi_g_vad");
  bench.SetCall(false);
  EXPECT_EQ(bench[kMic].loaded_key, "se_st_vad");
}

TEST(ModelKeys, DoesNotReviveARequestThatALogoutHasEnded) {
  EngineBench bench({"SE1.0"});
  bench.Synthesis({.enable = true, .model = kSe});
  bench->model_keys().SetSeParams("se_st_vad", "", true);
  // Comes between the post and its run. The posted function looks for the request when it runs,
  // finds none and does nothing; had it kept a copy, the copy would bring synthesis_state back.
  bench->directions().Stop();
  bench.RunDispatcher();
  EXPECT_FALSE(bench[kMic].synthesis_state);
}

TEST(ModelKeys, GivesTheUsersVoiceAndLongerBlocksToTheMicrophonesAccentAlone) {
  EngineBench bench({"AT5.0.LATAM.US", "SE1.0"});
  const nn::SpeakerEmbeddingInfo voice{.speaker = std::vector<float>{1}, .valid = true};
  for (const auto& [type, side] : {std::pair(kAt, kMic), std::pair(kAt, kSpeaker), std::pair(kSe, kMic)}) {
    // The block length depends on the product in use, not on the request, so it has to be set
    // before WithLoadConfig.
    bench->directions().SetInUseModelType(side, type);
    std::pair<bool, int> given;
    bench->model_keys().WithLoadConfig(
        {.model = type, .is_mic = IsMic(side)}, voice, [&](const ModelLoadConfig& config) {
          // The values are copied out here because the record and what it points to end with the
          // call. If the function never ran, `given` would stay at false and 0 and match neither
          // expectation.
          given = {config.model_config->speaker_info->valid, config.proc_buf_ms};
        });
    EXPECT_EQ(given, type == kAt && side == kMic ? std::pair(true, 100) : std::pair(false, 50));
  }
}

TEST(ModelKeys, ReadsWhatAFileTellsOfItself) {
  EngineBench bench({"AT5.0.LATAM.US"});
  const auto read = [&](const char* name) {
    return bench->model_keys().ReadModelMetadata(kMic, bench.File(bench.params.models_dir, name));
  };
  // value() throws if nothing was read, so a failed read can't pass for a false flag.
  EXPECT_EQ(read("AT5.0.LATAM.US").value().at("IsSpeakerEnrollmentRequired"), false);
  EXPECT_FALSE(read("absent").has_value());
}

}  // namespace
}  // namespace talvo::control
