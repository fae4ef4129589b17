// The switches for what cleans the microphone's sound before a model gets it: echo cancellation and gain
// control.
//
// Echo cancellation is engaged while the group has it switched on and the running call is eligible. Each
// change of that goes to on_aec_engagement. It is used on the SDK thread.
#pragma once

#include <string>

#include "control/models/directions.h"

namespace talvo::control {

class EchoFeature {
 public:
  EchoFeature(const EngineCallbacks& callbacks, Directions& directions)
      : callbacks_(callbacks), directions_(directions) {}

  void SetAgcFeature(bool enabled);
  // When no canceller can be made, the feature counts as off.
  void SetAecFeature(bool enabled);
  void SetAecEligibleForCall(bool eligible);
  // The canceller must hear what the speaker plays. Unless the speaker runs a product, this has it play the
  // other side's voice unchanged.
  void EnableSpeakerPassthroughForAec(bool enable, const std::string& output_device_id);

 private:
  void UpdateEffectiveAecEngagement();
  void StartPassthrough(const std::string& output_device_id);
  void StopPassthrough();

  const EngineCallbacks& callbacks_;
  Directions& directions_;
  bool aec_feature_enabled_ = false;
  bool aec_eligible_ = false;
  bool aec_engaged_ = false;
  bool speaker_passthrough_active_ = false;
};

}  // namespace talvo::control
