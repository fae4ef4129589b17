// A model file holds several models, each under its key. This class knows which of them a direction is to
// load.
//
// The group's settings give accent translation and speech enhancement a mode per direction. It names a model,
// or leaves the choice to the device: a headset on USB is taken to be near the mouth, and gets the model that
// keeps only near voices. A deployment's overrides (catalogue/model_config.h) go before both.
//
// It is used on the SDK thread.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>

#include "audio/converter/model_load_config.h"
#include "audio/devices/headset_detection_service.h"
#include "control/models/directions.h"
#include "control/models/model_switch_state.h"
#include "mirvane/mirvane.h"

namespace talvo::control {

class ModelKeys {
 public:
  using Synthesis = std::function<void(const SynthesisParams&)>;

  ModelKeys(Dispatcher& dispatcher, const EngineCallbacks& callbacks, const Catalogue& model_discovery,
            Directions& directions, ModelSwitchState& model_switch_state, Synthesis synthesis);

  // ---- Modes. A direction that runs the product with another key is reloaded: soon, or when its call ends.

  void SetSeParams(const std::string& outbound, const std::string& inbound, bool incoming_se_ability);
  void SetAtParams(const std::string& outbound, const std::string& inbound, bool outgoing_at_ability,
                   bool incoming_at_ability);
  // Whether the microphone's key for the product follows the device.
  bool IsAutoMode(ModelType type) const;

  // ---- Keys. An empty device is the one that the direction's engine has.

  // What mode and device call for; empty for the other products.
  std::string ResolveModelKey(ModelType type, DeviceType side, VoiceType voice,
                              const std::string& device) const;
  // Writes that key, or the one that serves for it in an older file, into the direction's model.
  void ResolveAndApplyModelKey(ModelType type, DeviceType side, VoiceType voice, const std::string& device);
  // What the direction would load now; "unknown" without a model.
  std::string GetModelKey(VoiceType voice, DeviceType side) const;

  // ---- The model in use

  std::string GetModelPath(DeviceType side) const;  // empty without one
  std::string GetModelFile(DeviceType side) const;  // "unknown" without one
  int GetProcBufMs(DeviceType side) const;
  std::optional<nlohmann::json> ReadModelMetadata(DeviceType side, const std::string& path) const;
  // Of the models that are selected for the microphone.
  std::map<ModelType, std::string> GetModelVersions() const;
  // Hands `use` what the direction loads for a request, on this machine or on the servers. The record borrows
  // from this call. The user's voice counts for accent translation of the microphone alone.
  void WithLoadConfig(const SynthesisParams& request, const nn::SpeakerEmbeddingInfo& user_voice,
                      const std::function<void(const ModelLoadConfig&)>& use) const;

  // May be null. What it recognises of a microphone goes before what the platform says.
  std::unique_ptr<IHeadsetDetectionService> headset_detection_;

 private:
  // In lower case.
  struct Modes {
    std::string outbound;
    std::string inbound;

    // True when they were others before.
    bool Replace(std::string new_outbound, std::string new_inbound);
    const std::string& Of(DeviceType side) const { return IsMic(side) ? outbound : inbound; }
  };

  void FollowSeMode(DeviceType side, bool ability);
  void FollowAtMode(DeviceType side, bool ability);
  void ReloadWithNewKey(ModelType type, DeviceType side);
  std::optional<AudioDeviceClass> GetCurrentDeviceClass(DeviceType side, const std::string& device) const;
  std::string ResolveSeModelKey(DeviceType side, bool near_field, int device_class) const;
  std::string ResolveAtModelKey(DeviceType side, VoiceType gender, bool near_field, int device_class) const;
  std::optional<ModelConfigOverrides> Overrides(ModelType type) const;

  Dispatcher& dispatcher_;
  const EngineCallbacks& callbacks_;
  const Catalogue& model_discovery_;
  Directions& directions_;
  ModelSwitchState& model_switch_state_;
  const Synthesis synthesis_;
  Modes se_params_{"se_vi_auto", "se_st_vad_with_rt"};
  Modes at_params_{"at_vi_auto", "at_masculine_vi_g_vad"};
};

}  // namespace talvo::control
