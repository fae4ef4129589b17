// Applies a synthesis request to its direction. It compares the request with the one before, and does only
// what the difference calls for: another device, a reload of the model, or just the switch for conversion. It
// serves the SDK's own devices, which no host can reach on Linux.
//
//   const auto changes = synthesizer.Synthesis({.enable = true, .model = ModelType::NoiseCancellation});
//   if (!changes) return;  // refused
//
// It is used on the SDK thread, which waits while a model loads.
#pragma once

#include <optional>
#include <string>

#include "control/models/directions.h"
#include "control/models/model_keys.h"
#include "control/models/model_switch_state.h"
#include "control/models/personalisation.h"
#include "control/reports/state_building.h"

namespace talvo::control {

class Synthesizer {
 public:
  Synthesizer(const EngineCallbacks& callbacks, Catalogue& model_discovery, Directions& directions,
              ModelSwitchState& model_switch_state, ModelKeys& model_keys,
              const Personalisation& personalisation);

  // Gives what has changed, or std::nullopt when the request is refused: its direction has no engine, or its
  // model is missing or doesn't load. A refused request is neither stored nor reported.
  std::optional<Changes> Synthesis(const SynthesisParams& params);

 private:
  // A request on its way through the steps.
  struct Request {
    const SynthesisParams params;  // a copy, because the caller's may be the stored one
    const DeviceType side;
    Direction& direction;
    Changes changes;
    bool device_class_changed = false;
    std::string new_key;  // of the voice model that was loaded for it
    bool key_changed = false;
  };

  // ---- synthesizer.cpp

  void DropRedundantReload(const Request& request);
  void Compare(Request& request) const;
  Changes ChangesSince(const SynthesisParams& stored, const Request& request) const;
  void EndTranslation(const Request& request);
  void StopForChange(Request& request);
  void CheckDeviceClass(Request& request);
  bool NeedsReload(const Request& request) const;
  void SwitchConversion(const Request& request);
  void StartAndStore(const Request& request);
  void UpdateLanguages(const Request& request);
  void NotifyLanguageConfigChange(DeviceType side, const LanguageTranslationConfig& config) const;
  void DetermineAndNotifyStateChanges(const Request& request, const SynthModelState& before) const;
  void SendModelKeyChangeEvent(const Request& request) const;
  void FinishDeferredSwitch(const Request& request);

  // ---- model_loading.cpp

  bool Reload(Request& request);
  bool LoadModel(Request& request);
  bool HandleMissingModelFile(const Request& request);
  bool FallBackToAnotherFile(const Request& request);
  void LoadVoiceModel(Request& request);
  void LoadTranslation(const Request& request);
  ModelLoadConfig TranslationConfig(const SynthesisParams& params) const;

  const EngineCallbacks& callbacks_;
  Catalogue& model_discovery_;
  Directions& directions_;
  ModelSwitchState& model_switch_state_;
  ModelKeys& model_keys_;
  const Personalisation& personalisation_;
};

}  // namespace talvo::control
