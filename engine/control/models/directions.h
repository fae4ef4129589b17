// The two directions of a call: what each has loaded, and the starting, stopping and pausing of its engine.
//
//   directions.SetSupportedModelTypes(products, /*select_in_use=*/true);
//   const ModelType product = directions[DeviceType::Microphone].in_use_model_type;
//
// It is used on the SDK thread. A direction without an engine ignores what it is told.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "catalogue/model_discovery.h"
#include "common/direction.h"
#include "common/dispatcher.h"
#include "control/models/engine_callbacks.h"

namespace talvo {
class ConverterEngine;
struct StreamErrorInfo;
}  // namespace talvo

namespace talvo::control {

// Empty until the service is initialised. Where there is an engine, there is a catalogue.
using Catalogue = std::optional<ModelDiscovery>;

struct Direction {
  std::unique_ptr<ConverterEngine> engine;
  std::optional<SynthesisParams> synthesis_state;  // the request that was applied last
  ModelType in_use_model_type = ModelType::Unknown;
  std::optional<ModelParams> model_params;  // of that product, with the keys that fit the device
  std::string loaded_key;                   // of the last voice model that was loaded
};

class Directions {
 public:
  Directions(Dispatcher& dispatcher, const EngineCallbacks& callbacks, const Catalogue& model_discovery);
  ~Directions();

  Direction& operator[](DeviceType side) { return directions_[IsMic(side) ? 0 : 1]; }
  const Direction& operator[](DeviceType side) const { return directions_[IsMic(side) ? 0 : 1]; }
  // Null until the service has been initialised for the direction.
  ConverterEngine* Engine(DeviceType side) const { return (*this)[side].engine.get(); }

  // ---- Products

  // What the user may use besides noise cancellation. With `select_in_use` the directions get the products
  // that a session begins with: accent translation for the microphone where it is allowed, else noise
  // cancellation.
  void SetSupportedModelTypes(const std::vector<ModelType>& types, bool select_in_use);
  std::vector<ModelType> GetSupportedModelTypes() const { return supported_model_types_; }
  bool ModelUsageAllowed(ModelType type) const;
  // Gives the direction the product and its selected model, and loads nothing. False when it isn't allowed.
  bool SetInUseModelType(DeviceType side, ModelType type);

  // ---- Engines

  // False when the engine should have started and didn't, as on every platform without devices.
  bool Start(DeviceType side);
  // Also forgets the direction's request.
  void Stop(DeviceType side);
  void Stop();
  void RestartPipeline(DeviceType side);
  // Restarts the engines that run. The speaker, whose sound echo cancellation needs, is down meanwhile.
  void ResetPipelines();
  // The only operation for other threads. Half a second later it restarts the engine, if that still runs on
  // the device and the device is still there.
  void HandleStreamError(const StreamErrorInfo& info);
  void RestartEngine(DeviceType side, const std::string& device_id);

  // ---- Stream control: an engine pauses while no program uses its device

  void SetStreamControlEnabled(bool enabled);
  void SetPaused(bool paused, DeviceType side);
  bool IsDeviceActive(DeviceType side) const;

  // False for users of the older account service, whose groups choose no model for accent translation.
  bool selection_applies_ = true;

 private:
  bool IsStarted(DeviceType side) const;
  bool IsListed(const std::string& device_id) const;
  bool ShouldPause(DeviceType side) const { return stream_control_enabled_ && !IsDeviceActive(side); }

  Dispatcher& dispatcher_;
  const EngineCallbacks& callbacks_;
  const Catalogue& model_discovery_;
  std::array<Direction, 2> directions_;
  std::vector<ModelType> supported_model_types_;
  bool stream_control_enabled_ = false;
};

}  // namespace talvo::control
