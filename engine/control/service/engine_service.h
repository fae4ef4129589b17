// The engine's control: it owns the parts that steer the two directions of a call, wires them, and hands them
// out. These directions are the SDK's own devices, which hosts can't reach on Linux: no engine ever starts
// there. The service still keeps the catalogue, follows the group's choice of models and starts speech
// intelligence.
//
//   EngineService engine(dispatcher, callbacks);
//   engine.Initialize(DeviceType::Microphone, params, logs_dir);  // the catalogue, and this engine
//   ...
//   engine.directions().SetSupportedModelTypes(products, /*select_in_use=*/true);  // at a login
//   engine.model_choice().ProcessSelectedModelsInfo(choice);
//   ...
//   engine.directions().Stop();  // at the logout
//   engine.remote_feature().StopRemoteInferencing();
//   engine.HandleDeactivation();
//
// All of it lives on the SDK thread, which runs the dispatcher, and takes no lock. It may be made and
// initialised before that thread runs. It is destroyed after the dispatcher has stopped, because it leaves
// functions there.
#pragma once

#include <memory>
#include <string>

#include "audio/devices/screen_lock_detect_service.h"
#include "control/models/directions.h"
#include "control/models/engine_callbacks.h"
#include "control/models/model_keys.h"
#include "control/models/model_switch_state.h"
#include "control/models/personalisation.h"
#include "control/models/synthesizer.h"
#include "control/service/echo_feature.h"
#include "control/service/model_choice.h"
#include "control/service/performance_reports.h"
#include "control/service/remote_feature.h"
#include "control/service/speech_intelligence.h"
#include "talvo/init_params.h"

namespace talvo {
class ConfigFetchService;
struct SpeakerReferenceBuffer;
}  // namespace talvo

namespace talvo::control {

class EngineService : public IService {
 public:
  // Starts no thread and reads no file.
  EngineService(Dispatcher& dispatcher, EngineCallbacks callbacks);
  // Stops the engines, and waits for a load of speech intelligence that has begun.
  ~EngineService() override;
  EngineService(const EngineService&) = delete;
  EngineService& operator=(const EngineService&) = delete;

  // Makes what isn't there yet: the catalogue, and the direction's engine. A directory without models is
  // logged, and no failure.
  void Initialize(DeviceType side, const InitParamsBase& params, const std::string& logs_dir);
  // After a logout: the group's choice of models holds no longer.
  void HandleDeactivation();
  // The text is that of a "model_config.json".
  void ApplyModelConfigOverride(const std::string& text);

  // ---- The vendor's lists of headsets. No platform here uses them, so nothing is fetched.

  void StartConfigFetch(const std::string& override_url, const std::string& settings_timestamp);
  bool HasCachedHeadsetData() const;
  std::string GetCachedSettingsTimestamp() const;

  // ---- The parts

  Directions& directions() { return directions_; }
  ModelKeys& model_keys() { return model_keys_; }
  Personalisation& personalisation() { return personalisation_; }
  Synthesizer& synthesizer() { return synthesizer_; }
  SpeechIntelligence& speech_intelligence() { return speech_intelligence_; }
  EchoFeature& echo_feature() { return echo_feature_; }
  RemoteFeature& remote_feature() { return remote_feature_; }
  ModelChoice& model_choice() { return model_choice_; }
  PerformanceReports& performance_reports() { return performance_reports_; }

 private:
  void OpenCatalogue(const InitParamsBase& params);
  void CreateEngine(DeviceType side, const InitParamsBase& params, const std::string& logs_dir);

  const EngineCallbacks callbacks_;
  Catalogue model_discovery_;
  ModelSwitchState model_switch_state_;
  SpeechIntelligence speech_intelligence_;  // outlives the engines, which push their sound into it
  std::shared_ptr<SpeakerReferenceBuffer> speaker_reference_buffer_;  // both engines share it
  Directions directions_;
  ModelKeys model_keys_;
  Personalisation personalisation_;
  Synthesizer synthesizer_;
  EchoFeature echo_feature_;
  RemoteFeature remote_feature_;
  ModelChoice model_choice_;
  PerformanceReports performance_reports_;
  std::unique_ptr<ConfigFetchService> config_fetch_;  // null until a platform can use the lists
};

}  // namespace talvo::control
