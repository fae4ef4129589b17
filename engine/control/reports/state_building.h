// Makes the report on a synthesis request that has been applied. It names only what the request touched: its
// direction, its product, and the product that it switched off.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "audio/devices/audio_device_info.h"
#include "catalogue/model_params.h"
#include "control/reports/engine_state.h"
#include "talvo/requests.h"

namespace talvo::control {

// How a request differs from the one before it in its direction.
struct Changes {
  bool enable = false;
  bool gender = false;  // for the microphone only
  bool device = false;
  bool model = false;  // the product, or a reload of it was waiting
  bool language = false;

  bool operator==(const Changes&) const = default;
  // The number by which log lines tell them.
  int Mask() const { return enable | gender << 1 | device << 2 | model << 3 | language << 4; }
};

// What the request's direction held before the request.
struct SynthModelState {
  std::optional<SynthesisParams> params;
  std::optional<ModelParams> model_params;
};

// And how it stands afterwards.
struct DirectionState {
  std::optional<ModelParams> model_params;
  bool device_active = false;
  // Asked only when the device has changed. It may be empty, or throw.
  std::function<std::vector<AudioDeviceInfo>()> device_infos;
};

engine_state::EngineState BuildEngineState(const SynthesisParams& params, const Changes& changes,
                                           const SynthModelState& before, const DirectionState& now);

// The report on a running translation that has got other languages.
engine_state::EngineState BuildLanguageState(DeviceType side, const LanguageTranslationConfig& config);

// The direction's device with this id.
std::optional<AudioDeviceInfo> FindDevice(const std::vector<AudioDeviceInfo>& devices, const std::string& id,
                                          DeviceType side);

}  // namespace talvo::control
