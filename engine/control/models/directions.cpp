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

Directions::Directions(Dispatcher& dispatcher, const EngineCallbacks& callbacks,
                       const Catalogue& model_discovery)
    : dispatcher_(dispatcher), callbacks_(callbacks), model_discovery_(model_discovery) {}

Directions::~Directions() = default;

// ---- Products --------------------------------------------------------------------------------------------

void Directions::SetSupportedModelTypes(const std::vector<ModelType>& types, bool select_in_use) {
  supported_model_types_ = types;
  if (!select_in_use) return;
  const bool has_accent = std::ranges::count(types, ModelType::AccentTranslation) > 0;
  SetInUseModelType(true, has_accent ? ModelType::AccentTranslation : ModelType::NoiseCancellation);
  SetInUseModelType(false, ModelType::NoiseCancellation);
}

bool Directions::ModelUsageAllowed(ModelType type) const {
  if (type == ModelType::NoiseCancellation || std::ranges::count(supported_model_types_, type) > 0)
    return true;
  Log().warn("EngineService::ModelUsageAllowed: model type {} is not supported", GetEnumName(type));
  return false;
}

bool Directions::SetInUseModelType(bool is_mic, ModelType type) {
  if (!ModelUsageAllowed(type)) return false;
  Direction& direction = (*this)[is_mic];
  direction.in_use_model_type = type;
  direction.model_params =
      model_discovery_ ? model_discovery_->GetSelectedModel(type, is_mic, selection_applies_) : std::nullopt;
  Log().info("EngineService::SetInUseModelType: {} {}", GetEnumName(type), DirectionName(is_mic));
  return true;
}

// ---- Engines ---------------------------------------------------------------------------------------------

bool Directions::IsStarted(bool is_mic) const {
  return Engine(is_mic) && Engine(is_mic)->IsPipelineStarted();
}

bool Directions::Start(bool is_mic) try {
  if (!Engine(is_mic) || IsStarted(is_mic)) return true;
  const bool started = Engine(is_mic)->Start();
  if (ShouldPause(is_mic)) {
    Log().info("EngineService::Start isMic={} Pausing.. device inactive ", is_mic);
    Engine(is_mic)->Pause();
  }
  return started;
} catch (const std::exception& error) {
  Log().error("EngineService::Start isMic:{} err = {}", is_mic, error.what());
  return false;
}

void Directions::Stop(bool is_mic) {
  (*this)[is_mic].synthesis_state.reset();
  if (IsStarted(is_mic)) Engine(is_mic)->Stop();
}

void Directions::Stop() {
  for (const bool is_mic : kBothDirections) Stop(is_mic);
}

void Directions::RestartPipeline(bool is_mic) try {
  if (!IsStarted(is_mic)) return;
  Engine(is_mic)->Stop();
  Engine(is_mic)->Start();
  if (ShouldPause(is_mic)) {
    Log().info("EngineService::RestartPipeline isMic={} Pausing.. device inactive ", is_mic);
    Engine(is_mic)->Pause();
  }
} catch (const std::exception& error) {
  Log().error("EngineService Failed to restart pipeline: {}", error.what());
}

void Directions::ResetPipelines() {
  const bool speaker_was_started = IsStarted(false);
  if (speaker_was_started) Engine(false)->Stop();
  if (IsStarted(true)) {
    Engine(true)->Stop();
    Engine(true)->Start();
  }
  if (speaker_was_started) Engine(false)->Start();
}

void Directions::HandleStreamError(const StreamErrorInfo& info) {
  Log().error("EngineService::HandleStreamError: deviceType:{} deviceId:{} error:{} errorMsg:{}",
              static_cast<int>(info.device_type), info.device_id, GetEnumName(info.error), info.error_msg);
  dispatcher_.DispatchAfter(kRestartDelay, [this, info] { RestartEngine(info.device_type, info.device_id); });
}

void Directions::RestartEngine(DeviceType device, const std::string& device_id) {
  const bool is_mic = device == DeviceType::Microphone;
  Log().info("EngineService::RestartEngine: isMic:{} devId:{}", is_mic, device_id);
  if (!IsStarted(is_mic)) {
    Log().debug(
        "EngineService::HandleStreamFinished: Pipeline is not running, ignoring stream finished event");
  } else if (Engine(is_mic)->GetCurrentDevice(is_mic) != device_id) {
    Log().debug("EngineService::RestartEngine: Device ID has changed, don't restart");
  } else if (!IsListed(device_id)) {
    Log().debug("EngineService::HandleStreamFinished: Input device not found");
  } else {
    RestartPipeline(is_mic);
  }
}

bool Directions::IsListed(const std::string& device_id) const {
  return callbacks_.devices_provider &&
         std::ranges::count(callbacks_.devices_provider(), device_id, &AudioDevice::id) > 0;
}

// ---- Stream control --------------------------------------------------------------------------------------

void Directions::SetStreamControlEnabled(bool enabled) {
  const bool was_enabled = std::exchange(stream_control_enabled_, enabled);
  Log().info("EngineService::SetStreamControlEnabled was_enabled={} enabled={}", was_enabled, enabled);
  if (enabled == was_enabled) return;
  for (const bool is_mic : kBothDirections) {
    ConverterEngine* const engine = Engine(is_mic);
    if (!engine) continue;
    if (!enabled && engine->IsPipelinePaused()) {
      Log().info("EngineService::SetStreamControlEnabled resuming paused pipeline isMic={}", is_mic);
      engine->UnPause();
    } else if (engine->IsPipelineRunning() && ShouldPause(is_mic)) {
      Log().info("EngineService::SetStreamControlEnabled pausing pipeline isMic={} (device inactive)",
                 is_mic);
      engine->Pause();
    }
  }
}

void Directions::SetPaused(bool paused, bool is_mic) {
  if (!stream_control_enabled_) return;
  Log().info("EngineService::SetPaused paused={} isMic={}", paused, is_mic);
  ConverterEngine* const engine = Engine(is_mic);
  if (!engine) return;
  if (paused && engine->IsPipelineRunning()) engine->Pause();
  if (!paused && engine->IsPipelinePaused()) engine->UnPause();
}

bool Directions::IsDeviceActive(bool is_mic) const {
  return callbacks_.is_device_active && callbacks_.is_device_active(is_mic);
}

}  // namespace talvo::control
