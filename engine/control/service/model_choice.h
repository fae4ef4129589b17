// Follows the group's choice of models, and tells on_model_readiness which of them are ready.
//
// The cloud half reports twice: the whole choice, and later each file that it had to download for it. A model
// is selected in the catalogue as soon as its file is there. A direction that runs its product reloads it at
// once when it is idle, and else when its call has ended.
//
// The host hears of each model that the group chooses, once while its file is awaited, and of each that a
// direction has loaded. A file that has been downloaded, or whose reload waits already, is left to that
// reload. But without a request a direction never loads, as on every platform without devices: there such a
// file is reported at once, and only once. The microphone's accent translation is reported even while another
// product runs there, which may do so only for want of this model. IsNews() follows this rule.
//
// One more report comes at a call's end: the agent's accent can't be translated before a download has ended.
//
// It is used on the SDK thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "control/models/directions.h"
#include "control/models/model_switch_state.h"
#include "control/models/synthesizer.h"
#include "control/service/remote_feature.h"
#include "control/service/speech_intelligence.h"

namespace talvo::control {

class ModelChoice {
 public:
  ModelChoice(const EngineCallbacks& callbacks, Catalogue& model_discovery, Directions& directions,
              ModelSwitchState& model_switch_state, Synthesizer& synthesizer, RemoteFeature& remote_feature,
              SpeechIntelligence& speech_intelligence);

  // The whole choice. A model that should be on disk and isn't gets no status.
  void ProcessSelectedModelsInfo(const std::vector<SelectedModelInfo>& infos);
  // A download has ended well.
  void HandleModelReadyFromSdk(const SelectedModelInfo& info);
  // How many sessions use the direction now. With none, its reloads are due.
  void HandleAudioSessionEvent(std::uint64_t count, DeviceType side);
  // Forgets the choice and all that waits for it. The best packaged models are selected again.
  void Reset();

  // What is selected; empty texts where nothing is.
  std::string GetSelectedModelFileAt() const;
  void GetSelectedModelsVersion(std::string& at, std::string& nc_inbound, std::string& nc_outbound,
                                std::string& se_inbound, std::string& se_outbound) const;

 private:
  using Statuses = std::vector<ModelReadyStatus>;

  // What has become of a model.
  enum class Stage {
    Chosen,      // by the group; its file is there, or awaited
    Downloaded,  // and selected
    Loaded,      // by its direction
    LeftAside,   // by its direction, which is idle and runs another product
  };

  // ---- model_choice.cpp

  std::optional<ModelReadyStatus> AwaitDownload(const SelectedModelInfo& info);
  void UseModelOnDiskMeanwhile(const SelectedModelInfo& info);
  bool IsBlocking(const SelectedModelInfo& info) const;
  std::optional<ModelReadyStatus> TakeAvailableModel(const SelectedModelInfo& info);
  bool TakeRemoteModel(const SelectedModelInfo& info);
  bool TakeLocalModel(const SelectedModelInfo& info);
  bool SelectModelByVersion(const SelectedModelInfo& info);
  bool HasCatalogue(std::string_view operation) const;
  std::optional<ModelParams> Selected(ModelType type, DeviceType side) const;
  std::string SelectedVersion(ModelType type, DeviceType side) const;
  ModelReadyStatus ReadyStatus(ModelType type, DeviceType side) const;
  bool IsNews(Stage stage, const ModelReadyStatus& status) const;
  bool IsReloadQueued(const ModelReadyStatus& status) const;
  bool WasTold(const ModelReadyStatus& status) const;
  void Tell(const Statuses& statuses);

  // ---- deferred_reloads.cpp

  void ReloadWhenIdle(ModelType type, DeviceType side, const std::filesystem::path& path);
  void TellWhenAccentIsBlocked();
  std::optional<ModelParams> GetBestModelWithAccentValidation(const SelectedModelInfo& info) const;
  Statuses ApplyReloads(const ModelSwitchState::Reloads& reloads, DeviceType side);
  bool ReloadRunningProduct(ModelType type, DeviceType side);

  const EngineCallbacks& callbacks_;
  Catalogue& model_discovery_;
  Directions& directions_;
  ModelSwitchState& model_switch_state_;
  Synthesizer& synthesizer_;
  RemoteFeature& remote_feature_;
  SpeechIntelligence& speech_intelligence_;
  std::map<ModelSwitchState::Key, ModelReadyStatus> told_;  // what the owner has heard last
};

}  // namespace talvo::control
