// An engine that starts while its device is idle is paused at once, if stream control is on.
#include "control/models/directions.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <utility>

#include "audio/direction/converter_engine.h"
#include "common/direction.h"
#include "common/log.h"

namespace talvo::control {
namespace {

// A device that has been unplugged needs this long to leave the list.
constexpr std::chrono::milliseconds kRestartDelay{500};

}  // namespace

// Keeps references only, so all three must outlive this object. The catalogue may still be empty
// now: it is looked at anew on each use.
Directions::Directions(Dispatcher& dispatcher, const EngineCallbacks& callbacks,
                       const Catalogue& model_discovery)
    : dispatcher_(dispatcher), callbacks_(callbacks), model_discovery_(model_discovery) {}

// Defined here because the header only declares ConverterEngine, and deleting the engines needs
// the whole type.
Directions::~Directions() = default;

// ---- Products --------------------------------------------------------------------------------------------

void Directions::SetSupportedModelTypes(const std::vector<ModelType>& types, bool select_in_use) {
  // Stored first, since SetInUseModelType() checks the product against this list. Without
  // `select_in_use` a direction keeps its product even if the new list lacks it.
  supported_model_types_ = types;
  if (!select_in_use) return;
  const bool has_accent = std::ranges::count(types, ModelType::AccentTranslation) > 0;
  SetInUseModelType(DeviceType::Microphone,
                    has_accent ? ModelType::AccentTranslation : ModelType::NoiseCancellation);
  SetInUseModelType(DeviceType::Speaker, ModelType::NoiseCancellation);
}

bool Directions::ModelUsageAllowed(ModelType type) const {
  // Noise cancellation passes even when the list is empty, so the fallback for a new session can't
  // be refused.
  if (type == ModelType::NoiseCancellation || std::ranges::count(supported_model_types_, type) > 0)
    return true;
  Log().warn("EngineService::ModelUsageAllowed: model type {} is not supported", GetEnumName(type));
  return false;
}

bool Directions::SetInUseModelType(DeviceType side, ModelType type) {
  // A refusal leaves the direction's product and model as they were.
  if (!ModelUsageAllowed(type)) return false;
  Direction& direction = (*this)[side];
  direction.in_use_model_type = type;
  // Replaced together with the product, so that no model of the earlier one remains; without a
  // catalogue there is none.
  direction.model_params =
      model_discovery_ ? model_discovery_->GetSelectedModel(type, side, selection_applies_) : std::nullopt;
  Log().info("EngineService::SetInUseModelType: {} {}", GetEnumName(type), DirectionName(side));
  return true;
}

// ---- Engines ---------------------------------------------------------------------------------------------

bool Directions::IsStarted(DeviceType side) const {
  return Engine(side) && Engine(side)->IsPipelineStarted();
}

bool Directions::Start(DeviceType side) try {
  // No engine counts as success, and one that runs already is neither started again nor paused
  // here.
  if (!Engine(side) || IsStarted(side)) return true;
  const bool started = Engine(side)->Start();
  // Asked whatever Start() returned, so an engine on an idle device ends up paused even when
  // `started` is false.
  if (ShouldPause(side)) {
    Log().info("EngineService::Start isMic={} Pausing.. device inactive ", IsMic(side));
    Engine(side)->Pause();
  }
  return started;
} catch (const std::exception& error) {
  Log().error("EngineService::Start isMic:{} err = {}", IsMic(side), error.what());
  return false;
}

void Directions::Stop(DeviceType side) {
  (*this)[side].synthesis_state.reset();
  // The request above is forgotten even if the engine isn't running.
  if (IsStarted(side)) Engine(side)->Stop();
}

void Directions::Stop() {
  for (const DeviceType side : kBothDirections) Stop(side);
}

void Directions::RestartPipeline(DeviceType side) try {
  // A restart never starts an engine that was stopped on purpose.
  if (!IsStarted(side)) return;
  Engine(side)->Stop();
  Engine(side)->Start();
  if (ShouldPause(side)) {
    Log().info("EngineService::RestartPipeline isMic={} Pausing.. device inactive ", IsMic(side));
    Engine(side)->Pause();
  }
} catch (const std::exception& error) {
  // The caller isn't told. If Start() threw, the engine has already been stopped.
  Log().error("EngineService Failed to restart pipeline: {}", error.what());
}

void Directions::ResetPipelines() {
  // Either may be null. IsStarted() is false then, so neither is used.
  ConverterEngine* const microphone = Engine(DeviceType::Microphone);
  ConverterEngine* const speaker = Engine(DeviceType::Speaker);
  // Remembered before the stop, after which the engine could no longer tell. The microphone's
  // restart lies between the speaker's stop and its start.
  const bool speaker_was_started = IsStarted(DeviceType::Speaker);
  if (speaker_was_started) speaker->Stop();
  if (IsStarted(DeviceType::Microphone)) {
    microphone->Stop();
    microphone->Start();
  }
  if (speaker_was_started) speaker->Start();
}

void Directions::HandleStreamError(const StreamErrorInfo& info) {
  Log().error("EngineService::HandleStreamError: deviceType:{} deviceId:{} error:{} errorMsg:{}",
              static_cast<int>(info.device_type), info.device_id, GetEnumName(info.error), info.error_msg);
  // Captures a copy of `info`, as the caller's may be gone when the delay ends. It also captures
  // `this`, so the object must still exist then.
  dispatcher_.DispatchAfter(kRestartDelay, [this, info] { RestartEngine(info.device_type, info.device_id); });
}

void Directions::RestartEngine(DeviceType side, const std::string& device_id) {
  Log().info("EngineService::RestartEngine: isMic:{} devId:{}", IsMic(side), device_id);
  // Things may have changed during the delay, so each condition is checked now. This one comes
  // first because it also proves that there is an engine for the next to ask.
  if (!IsStarted(side)) {
    Log().debug(
        "EngineService::HandleStreamFinished: Pipeline is not running, ignoring stream finished event");
  } else if (Engine(side)->GetCurrentDevice(IsMic(side)) != device_id) {
    Log().debug("EngineService::RestartEngine: Device ID has changed, don't restart");
  } else if (!IsListed(device_id)) {
    Log().debug("EngineService::HandleStreamFinished: Input device not found");
  } else {
    RestartPipeline(side);
  }
}

bool Directions::IsListed(const std::string& device_id) const {
  // Without a provider no device counts as listed, and so none is restarted.
  return callbacks_.devices_provider &&
         std::ranges::count(callbacks_.devices_provider(), device_id, &AudioDevice::id) > 0;
}

// ---- Stream control --------------------------------------------------------------------------------------

void Directions::SetStreamControlEnabled(bool enabled) {
  // The new value is in place before the loop, because ShouldPause() reads it.
  const bool was_enabled = std::exchange(stream_control_enabled_, enabled);
  Log().info("EngineService::SetStreamControlEnabled was_enabled={} enabled={}", was_enabled, enabled);
  // Setting the same value again must not touch engines that SetPaused() has changed since.
  if (enabled == was_enabled) return;
  for (const DeviceType side : kBothDirections) {
    ConverterEngine* const engine = Engine(side);
    if (!engine) continue;
    // Switching off resumes a paused engine whatever its device does. The other branch can't pause
    // anything then, as ShouldPause() is false without stream control.
    if (!enabled && engine->IsPipelinePaused()) {
      Log().info("EngineService::SetStreamControlEnabled resuming paused pipeline isMic={}", IsMic(side));
      engine->UnPause();
    } else if (engine->IsPipelineRunning() && ShouldPause(side)) {
      Log().info("EngineService::SetStreamControlEnabled pausing pipeline isMic={} (device inactive)",
                 IsMic(side));
      engine->Pause();
    }
  }
}

void Directions::SetPaused(bool paused, DeviceType side) {
  // Ignored in both directions while stream control is off.
  if (!stream_control_enabled_) return;
  Log().info("EngineService::SetPaused paused={} isMic={}", paused, IsMic(side));
  ConverterEngine* const engine = Engine(side);
  if (!engine) return;
  // The state is checked first, so a repeated call does nothing and a stopped engine stays
  // stopped.
  if (paused && engine->IsPipelineRunning()) engine->Pause();
  if (!paused && engine->IsPipelinePaused()) engine->UnPause();
}

bool Directions::IsDeviceActive(DeviceType side) const {
  // Without the callback a device counts as idle, so under stream control its engine is paused
  // when it starts.
  return callbacks_.is_device_active && callbacks_.is_device_active(side);
}

}  // namespace talvo::control
