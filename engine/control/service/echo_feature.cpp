// The canceller is made when the feature is switched on, so that engaging it in a call costs nothing.
#include "control/service/echo_feature.h"

#include "audio/direction/converter_engine.h"
#include "common/log.h"

namespace talvo::control {

// Steers gain control and echo cancellation on the microphone's engine, and lets the speaker's
// engine play without a model. Engagement follows from two flags, the feature and the call's
// eligibility, which may change in either order. Both setters end in UpdateEffectiveAecEngagement,
// which passes the result to the engine and reports it when it has changed. Passthrough has a flag
// of its own, and shares the speaker's synthesis_state with the products to tell who has the
// engine.
void EchoFeature::SetAgcFeature(bool enabled) {
  if (ConverterEngine* const microphone = directions_.Engine(DeviceType::Microphone))
    microphone->SetAgc(enabled);
}

void EchoFeature::SetAecFeature(bool enabled) {
  if (enabled == aec_feature_enabled_) return;
  Log().info("EngineService: AEC feature requested {}", enabled ? "enabled" : "disabled");
  ConverterEngine* const microphone = directions_.Engine(DeviceType::Microphone);
  if (!microphone) {
    aec_feature_enabled_ = enabled;
    return;
  }
  // The algorithm is set before the flag, so that engagement rests on what the engine could really
  // make. After a failure the flag stays false, and the next request to enable isn't taken for a
  // repetition but tries again.
  const bool ok = microphone->SetAecAlgorithm(enabled ? AecAlgorithm::AEC3 : AecAlgorithm::None);
  aec_feature_enabled_ = enabled && ok;
  if (enabled && !ok) {
    Log().error(
        "EngineService: AEC feature requested enabled but processor creation failed; treating as disabled");
  }
  UpdateEffectiveAecEngagement();
}

void EchoFeature::SetAecEligibleForCall(bool eligible) {
  if (eligible == aec_eligible_) return;
  aec_eligible_ = eligible;
  Log().info("EngineService: AEC eligibility {} (feature={}) — engagement is now {}", eligible ? "on" : "off",
             aec_feature_enabled_ ? "on" : "off", aec_feature_enabled_ && eligible ? "ON" : "OFF");
  UpdateEffectiveAecEngagement();
}

// The engine is told each time, the callback only on a change. With the feature on, a call that
// becomes eligible gives true once. With the feature off, eligibility alone changes nothing and
// reports nothing.
void EchoFeature::UpdateEffectiveAecEngagement() {
  const bool engaged = aec_feature_enabled_ && aec_eligible_;
  if (ConverterEngine* const microphone = directions_.Engine(DeviceType::Microphone))
    microphone->SetAecEnabled(engaged);
  if (engaged == aec_engaged_) return;
  aec_engaged_ = engaged;
  Log().info("EngineService: AEC engagement -> {} (feature={} eligible={})", engaged ? "ON" : "OFF",
             aec_feature_enabled_, aec_eligible_);
  if (callbacks_.on_aec_engagement) callbacks_.on_aec_engagement(engaged);
}

// While passthrough is active, enabling it again with another device id is ignored. To change the
// device it must be disabled first.
void EchoFeature::EnableSpeakerPassthroughForAec(bool enable, const std::string& output_device_id) {
  if (!directions_.Engine(DeviceType::Speaker) || enable == speaker_passthrough_active_) return;
  if (enable) {
    StartPassthrough(output_device_id);
  } else {
    StopPassthrough();
  }
}

void EchoFeature::StartPassthrough(const std::string& output_device_id) {
  Direction& speaker = directions_[DeviceType::Speaker];
  // Both conditions are needed. A request whose pipeline hasn't started leaves the speaker silent,
  // and mustn't keep passthrough from starting.
  if (speaker.synthesis_state && speaker.engine->IsPipelineStarted()) return;
  // The active flag isn't set on this way out, so a later call with an id can still start.
  if (output_device_id.empty()) {
    Log().warn(
        "EngineService::EnableSpeakerPassthroughForAec: no physical output device id supplied; skipping "
        "passthrough start");
    return;
  }
  Log().info(
      "EngineService::EnableSpeakerPassthroughForAec: starting speaker pipeline in model-less passthrough "
      "mode "
      "(output_device='{}')",
      output_device_id);
  speaker.engine->StartSpeakerPassthrough(output_device_id);
  speaker.synthesis_state.reset();  // its model runs no longer, so the same request must load it again
  speaker_passthrough_active_ = true;
}

void EchoFeature::StopPassthrough() {
  speaker_passthrough_active_ = false;
  if (directions_[DeviceType::Speaker].synthesis_state)
    return;  // a product has taken the engine over, and goes on
  Log().info("EngineService::EnableSpeakerPassthroughForAec: stopping AEC passthrough speaker pipeline");
  // The engine needs no check here, since EnableSpeakerPassthroughForAec returns early without
  // one.
  directions_.Engine(DeviceType::Speaker)->StopSpeakerPassthrough();
}

}  // namespace talvo::control
