// Starting, pausing and restarting. No engine starts without devices, so one that was restarted is stopped.
#include "control/models/directions.h"

#include <gtest/gtest.h>

#include "support/engine_bench.h"

namespace talvo::control {
namespace {

// Calls Directions through a bench that supplies the engines, the list of devices and whether a
// device is active. The outcome is read from a direction's fields or its engine's state.
// PretendRunning() takes the place of a start, so an engine that still runs afterwards was left
// alone.
TEST(Directions, BeginASessionWithAccentTranslationWhereTheUserHasIt) {
  EngineBench bench({"AT4.0.BASE.US", "AT5.0.LATAM.US"});
  Directions& directions = bench->directions();
  directions.SetSupportedModelTypes({kSe}, true);
  EXPECT_EQ(directions[kMic].in_use_model_type, kNc);
  directions.SetSupportedModelTypes({kSe, kAt}, false);
  // Only the list has changed; the product waits for a call that selects.
  EXPECT_EQ(directions[kMic].in_use_model_type, kNc);
  directions.SetSupportedModelTypes({kSe, kAt}, true);
  EXPECT_EQ(directions[kMic].in_use_model_type, kAt);
  EXPECT_EQ(directions[kSpeaker].in_use_model_type, kNc);

  for (const bool applies : {true, false}) {
    directions.selection_applies_ = applies;
    // The flag is read on each selection, so it takes effect without a new list.
    directions.SetInUseModelType(kSpeaker, kAt);
    EXPECT_EQ(directions[kSpeaker].model_params.value().version.text, applies ? "5.0" : "4.0");
  }
}

TEST(Directions, PauseAnIdleDeviceOnlyUnderStreamControl) {
  EngineBench bench({});
  Directions& directions = bench->directions();
  const ConverterEngine& engine = *directions.Engine(kMic);
  bench.PretendRunning(kMic);
  directions.SetPaused(true, kMic);
  // Stream control is still off, so the request to pause was ignored.
  EXPECT_TRUE(engine.IsPipelineRunning());

  directions.SetStreamControlEnabled(true);
  // The bench's device is idle at first, so switching on is enough to pause.
  EXPECT_TRUE(engine.IsPipelinePaused());
  directions.SetPaused(false, kMic);
  EXPECT_TRUE(engine.IsPipelineRunning());
  directions.SetPaused(true, kMic);
  EXPECT_TRUE(engine.IsPipelinePaused());
  directions.SetStreamControlEnabled(false);
  EXPECT_TRUE(engine.IsPipelineRunning());

  bench.device_active = true;
  directions.SetStreamControlEnabled(true);
  EXPECT_TRUE(engine.IsPipelineRunning());
  EXPECT_TRUE(directions.Start(kMic)) << "it runs already";
  directions.SetPaused(false, kSpeaker);
  EXPECT_FALSE(directions.Start(kSpeaker));
  // Neither the resume nor the failed start has moved it.
  EXPECT_TRUE(directions.Engine(kSpeaker)->IsPipelineStopped());
  bench.device_active = false;
  directions.Start(kSpeaker);
  // The start fails again, but the device is idle now, and that alone decides the pause.
  EXPECT_TRUE(directions.Engine(kSpeaker)->IsPipelinePaused());

  directions.ResetPipelines();
  for (const DeviceType side : kBothDirections) EXPECT_TRUE(directions.Engine(side)->IsPipelineStopped());
}

TEST(Directions, RestartAfterAStreamErrorOnlyOnTheSameListedDevice) {
  EngineBench bench({});
  ConverterEngine& engine = *bench[kMic].engine;
  engine.UseInputDevice("headset");
  bench.PretendRunning(kMic);
  // Another device than the engine's: ignored.
  bench->directions().RestartEngine(DeviceType::Microphone, "laptop");
  const auto devices = std::exchange(bench.devices, {});
  // The right device, but the list is empty: ignored too.
  bench->directions().RestartEngine(DeviceType::Microphone, "headset");
  bench.devices = devices;
  engine.OnStreamError(AudioElementType::RtAudioSource, AudioStreamError::DeviceDisconnected, "gone");
  // Covers the two ignored calls and the error just reported, whose delay hasn't passed.
  EXPECT_TRUE(engine.IsPipelineRunning());

  // One millisecond more than the delay of 500.
  bench.RunDispatcher(std::chrono::milliseconds(501));
  EXPECT_TRUE(engine.IsPipelineStopped());
}

}  // namespace
}  // namespace talvo::control
