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

// The bits of a change mask: how a request differs from the one before it in its direction.
inline constexpr int kEnableChanged = 1;
inline constexpr int kGenderChanged = 2;  // for the microphone only
inline constexpr int kDeviceChanged = 4;
inline constexpr int kModelChanged = 8;  // the product, or a reload of it was waiting
inline constexpr int kLanguageChanged = 16;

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

engine_state::EngineState BuildEngineState(const SynthesisParams& params, int change_mask,
                                           const SynthModelState& before, const DirectionState& now);

// The report on a running translation that has got other languages.
engine_state::EngineState BuildLanguageState(bool is_mic, const LanguageTranslationConfig& config);

// The direction's device with this id.
std::optional<AudioDeviceInfo> FindDevice(const std::vector<AudioDeviceInfo>& devices, const std::string& id,
                                          bool is_mic);

}  // namespace talvo::control
