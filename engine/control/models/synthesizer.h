// Applies a synthesis request to its direction. It compares the request with the one before, and does only
// what the difference calls for: another device, a reload of the model, or just the switch for conversion.
//
//   const int changes = synthesizer.Synthesis({.enable = true, .model = ModelType::NoiseCancellation});
//
// It is used on the SDK thread, which waits while a model loads.
#pragma once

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

  // Gives the change mask (state_building.h). It is 0 when nothing has changed, and also when the request is
  // refused: its direction has no engine, or its model is missing or doesn't load. A refused request is
  // neither stored nor reported.
  int Synthesis(const SynthesisParams& params);

 private:
  // A request on its way through the steps.
  struct Request {
    const SynthesisParams params;  // a copy, because the caller's may be the stored one
    Direction& direction;
    int change_mask = 0;
    bool device_class_changed = false;
    std::string new_key;  // of the voice model that was loaded for it
    bool key_changed = false;

    bool Changed(int bits) const { return (change_mask & bits) != 0; }
  };

  // ---- synthesizer.cpp

  void DropRedundantReload(const SynthesisParams& params);
  void Compare(Request& request) const;
  int ChangeMask(const SynthesisParams& params, const SynthesisParams& stored) const;
  void EndTranslation(const Request& request);
  void StopForChange(Request& request);
  void CheckDeviceClass(Request& request);
  bool NeedsReload(const Request& request) const;
  void SwitchConversion(const Request& request);
  void StartAndStore(const Request& request);
  void UpdateLanguages(const Request& request);
  void NotifyLanguageConfigChange(bool is_mic, const LanguageTranslationConfig& config) const;
  void DetermineAndNotifyStateChanges(const Request& request, const SynthModelState& before) const;
  void SendModelKeyChangeEvent(const SynthesisParams& params) const;
  void FinishDeferredSwitch(const Request& request);

  // ---- model_loading.cpp

  bool Reload(Request& request);
  bool LoadModel(Request& request);
  bool HandleMissingModelFile(const SynthesisParams& params);
  bool FallBackToAnotherFile(const SynthesisParams& params);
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
