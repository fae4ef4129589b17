// When echo cancellation is engaged, and when the speaker plays for it.
#include "control/service/echo_feature.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/engine_bench.h"

namespace talvo::control {
namespace {

using testing::ElementsAre;

// Drives the feature through a whole engine service on a bench, and watches the engagement
// callback, the algorithm and the device of the engines. The first test is about engagement, the
// other two about who has the speaker: passthrough or a product.
TEST(EchoFeature, IsEngagedWhileItIsOnAndTheCallEligible) {
  std::vector<bool> engagements;
  EngineBench bench({}, [&](EngineCallbacks& callbacks) {
    callbacks.on_aec_engagement = [&](bool engaged) { engagements.push_back(engaged); };
  });
  EchoFeature& echo = bench->echo_feature();
  echo.SetAecEligibleForCall(true);
  // Eligibility without the feature engages nothing, so no report comes, not even a false one.
  EXPECT_THAT(engagements, ElementsAre());
  echo.SetAecFeature(true);
  echo.SetAecFeature(true);
  EXPECT_EQ(bench[kMic].engine->GetAecAlgorithm(), AecAlgorithm::AEC3);
  echo.SetAecEligibleForCall(false);
  echo.SetAecEligibleForCall(true);
  echo.SetAecFeature(false);
  echo.SetAecEligibleForCall(false);
  // Four reports from six calls on the feature: the first call and the repeated
  // SetAecFeature(true) add none, nor does the last, because the feature was off by then.
  EXPECT_THAT(engagements, ElementsAre(true, false, true, false));
  EXPECT_EQ(bench[kMic].engine->GetAecAlgorithm(), AecAlgorithm::None);
}

TEST(EchoFeature, PassesTheSpeakerThroughUnlessItRunsAProduct) {
  EngineBench bench({"IB-NC1.0"});
  const auto device_after = [&](bool enable, const std::string& device) {
    bench->echo_feature().EnableSpeakerPassthroughForAec(enable, device);
    return bench[kSpeaker].engine->GetCurrentDevice(false);
  };
  // The refused start leaves passthrough inactive, otherwise the next line would be ignored as a
  // repetition.
  EXPECT_EQ(device_after(true, ""), "");
  EXPECT_EQ(device_after(true, "first"), "first");
  EXPECT_EQ(device_after(true, "second"), "first");
  device_after(false, "");

  bench.Synthesis({.enable = true, .device = "speaker", .is_mic = false});
  bench.PretendRunning(kSpeaker);
  // Passthrough was switched off above, so it is the running product that turns "third" away, not
  // the active flag.
  EXPECT_EQ(device_after(true, "third"), "speaker");
  bench->directions().Stop();
  EXPECT_EQ(device_after(true, "fourth"), "fourth");
}

TEST(EchoFeature, GivesWayToTheSpeakersProduct) {
  EngineBench bench({"IB-NC1.0"});
  const ConverterEngine& engine = *bench[kSpeaker].engine;
  bench.Synthesis({.enable = true, .is_mic = false});  // starts nothing without a device
  bench->echo_feature().EnableSpeakerPassthroughForAec(true, "speaker");
  EXPECT_FALSE(engine.IsSynthesisEnabled());
  bench.Synthesis({.enable = true, .device = "speaker", .is_mic = false});
  EXPECT_TRUE(engine.IsSynthesisEnabled());
  bench.PretendRunning(kSpeaker);
  bench->echo_feature().EnableSpeakerPassthroughForAec(false, "");
  // Switching passthrough off must leave the pipeline alone, because the product's request has
  // come since passthrough began.
  EXPECT_TRUE(engine.IsPipelineRunning());
}

}  // namespace
}  // namespace talvo::control
