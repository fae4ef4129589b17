// The two reports of the cloud half, and what the owner hears of them. What happens when a direction becomes
// idle is in deferred_reloads.cpp.
#include "control/service/model_choice.h"

#include <utility>

#include "audio/direction/converter_engine.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/direction.h"
#include "common/files.h"
#include "common/log.h"

namespace talvo::control {
namespace {

// Turns the cloud half's choice of models into selections in the catalogue, queued reloads and
// messages to the owner. An entry of the whole choice either waits for its download or is taken at
// once, as a remote or a local model; a finished download arrives on its own through
// HandleModelReadyFromSdk. A changed local file goes to ReloadWhenIdle, so that a call keeps its
// model. IsNews filters the resulting statuses, and Tell remembers in told_ what was last said for
// each product and direction, and passes it on.
constexpr ModelType kAt = ModelType::AccentTranslation;

// From and to. The files of the other products have no accents, and are catalogued under these two.
std::pair<ModelAccent, ModelAccent> AccentsOf(const SelectedModelInfo& info) {
  if (info.model_type != kAt) return {ModelAccent::BASE, ModelAccent::US};
  return {ParseModelAccent(info.source_accent), ParseModelAccent(info.target_accent)};
}

// Whether the missing model blocks the user isn't decided here. AwaitDownload adds that
// afterwards.
ModelReadyStatus StatusOf(const SelectedModelInfo& info) {
  return {.model_type = info.model_type,
          .is_outbound = info.is_outbound,
          .is_download_required = info.is_download_required,
          .model_version = info.model_version};
}

// The version is no part of the key, so the status of a new version replaces that of the old one.
ModelSwitchState::Key KeyOf(const ModelReadyStatus& status) {
  return {status.model_type, DeviceTypeOf(status.is_outbound)};
}

// How the log names a chosen model.
std::string Describe(const SelectedModelInfo& info) {
  return fmt::format("{} dir:{} v{}", GetEnumName(info.model_type),
                     ShortDirectionName(DeviceTypeOf(info.is_outbound)), info.model_version);
}

}  // namespace

// Keeps references only, so the arguments must outlive this object. EngineService sees to that by
// declaring them before it.
ModelChoice::ModelChoice(const EngineCallbacks& callbacks, Catalogue& model_discovery, Directions& directions,
                         ModelSwitchState& model_switch_state, Synthesizer& synthesizer,
                         RemoteFeature& remote_feature, SpeechIntelligence& speech_intelligence)
    : callbacks_(callbacks),
      model_discovery_(model_discovery),
      directions_(directions),
      model_switch_state_(model_switch_state),
      synthesizer_(synthesizer),
      remote_feature_(remote_feature),
      speech_intelligence_(speech_intelligence) {}

// ---- The whole choice ------------------------------------------------------------------------------------

void ModelChoice::ProcessSelectedModelsInfo(const std::vector<SelectedModelInfo>& infos) {
  if (!HasCatalogue("SelectModelByVersion")) return;
  // The catalogue is read again, dynamic models included, before the entries are looked up in it.
  model_discovery_->FetchModels(/*include_dynamic=*/true);
  Statuses statuses;
  for (const SelectedModelInfo& info : infos) {
    const auto status = info.is_download_required ? AwaitDownload(info) : TakeAvailableModel(info);
    // No status means that there is nothing to tell: the same version is already awaited, or the
    // model couldn't be taken. The other entries are still handled.
    if (!status) continue;
    if (IsNews(Stage::Chosen, *status)) {
      statuses.push_back(*status);
    } else {
      const DeviceType side = DeviceTypeOf(info.is_outbound);
      Log().info(
          "ProcessSelectedModelsInfo: Same model path already queued for reload, skipping callback for "
          "type:{} dir:{} path:{}",
          GetEnumName(info.model_type), ShortDirectionName(side),
          model_discovery_->GetSelectedModelFile(info.model_type, side));
    }
  }
  // Called after the loop, when the selections of all entries are made, and not once for each of
  // them.
  speech_intelligence_.FollowSelection();
  Tell(statuses);
}

std::optional<ModelReadyStatus> ModelChoice::AwaitDownload(const SelectedModelInfo& info) {
  if (model_switch_state_.IsSamePendingModel(info.model_type, DeviceTypeOf(info.is_outbound),
                                             info.model_version)) {
    Log().info("ProcessSelectedModelsInfo: Same model version already pending, skipping: {}", Describe(info));
    return std::nullopt;
  }
  // Added only after the check above, which would otherwise find this very entry and skip it.
  model_switch_state_.AddPendingModel(info);
  if (IsSpeechIntelligenceModel(info.model_type)) UseModelOnDiskMeanwhile(info);
  Log().info("ProcessSelectedModelsInfo: Model not ready, awaiting: {}", Describe(info));
  ModelReadyStatus status = StatusOf(info);
  // Only accent translation can block. For the other products the status says that a download is
  // needed, and no more.
  status.is_blocking = info.model_type == kAt && IsBlocking(info);
  return status;
}

// Speech intelligence gets a model that is already there until the chosen one arrives. The
// selection goes straight to the catalogue and queues no reload; FollowSelection comes at the end
// of ProcessSelectedModelsInfo. If nothing is found, the selection stays as it was.
void ModelChoice::UseModelOnDiskMeanwhile(const SelectedModelInfo& info) {
  const DeviceType side = DeviceTypeOf(info.is_outbound);
  const auto [from, to] = AccentsOf(info);
  const auto best = model_discovery_->GetBestModel(info.model_type, side, from, to);
  if (!best) return;
  // Version and path are those of the model found. The version in info is the one still to be
  // downloaded.
  model_discovery_->SelectModelByVersion(info.model_type, side, best->version.text, from, to, best->path);
  Log().info("ProcessSelectedModelsInfo: Using on-disk {} v{} while awaiting portal v{}",
             GetEnumName(info.model_type), best->version.text, info.model_version);
}

// Tells whether the user has to wait for the download. With no model selected the answer is yes,
// even during a call. When idle, it is yes if the selected model has other accents or its file is
// gone. The version isn't compared: with 1.0 on disk and 2.0 awaited for the same accents, work
// goes on with 1.0.
bool ModelChoice::IsBlocking(const SelectedModelInfo& info) const {
  const std::optional<ModelParams> selected = Selected(kAt, DeviceType::Microphone);
  if (!selected) return true;
  if (model_switch_state_.SessionCount(DeviceTypeOf(info.is_outbound)) > 0)
    return false;  // a call keeps the model it has
  return std::pair(selected->accent_in, selected->accent_out) != AccentsOf(info) || !FileExists(*selected);
}

std::optional<ModelReadyStatus> ModelChoice::TakeAvailableModel(const SelectedModelInfo& info) {
  // Both are needed: the product must run remotely, and the entry must bring a key. An entry
  // without one is looked for among the local models.
  const bool remote = RemoteSDKWrapper::GetInstance().Resolve(info.model_type) == InferenceType::Remote &&
                      !info.ml_model_key.empty();
  const bool taken = remote ? TakeRemoteModel(info) : TakeLocalModel(info);
  return taken ? std::optional(StatusOf(info)) : std::nullopt;
}

// The order counts: the model is registered first, then the direction's parameters are renewed
// from the catalogue, and only then are the session's configuration and a deferred session tried
// again, so that they can find the new model.
bool ModelChoice::TakeRemoteModel(const SelectedModelInfo& info) {
  const DeviceType side = DeviceTypeOf(info.is_outbound);
  const auto [from, to] = AccentsOf(info);
  if (!model_discovery_->RegisterRemoteModel(info.model_type, side, info.model_version, info.ml_model_key,
                                             info.is_dynamic, from, to)) {
    Log().warn("ProcessSelectedModelsInfo: RegisterRemoteModel failed type:{}", Describe(info));
    return false;
  }
  Direction& direction = directions_[side];
  // A direction that is set to another product keeps its parameters, which belong to that product.
  if (direction.in_use_model_type == info.model_type)
    direction.model_params = Selected(info.model_type, side);
  Log().info("ProcessSelectedModelsInfo: Remote model ready type:{} ml_model_key:{}", Describe(info),
             info.ml_model_key);
  remote_feature_.TryRefreshRemoteSessionConfig(side);
  // The catalogue can exist before this side has an engine, because Initialize makes one side at a
  // time.
  if (direction.engine) direction.engine->RetryDeferredRemoteSessionIfEngaged();
  return true;
}

bool ModelChoice::TakeLocalModel(const SelectedModelInfo& info) {
  if (!SelectModelByVersion(info)) {
    Log().warn(
        "ProcessSelectedModelsInfo: SelectModelByVersion failed (no matching model?) type:{} destination:{}",
        Describe(info), info.destination_path.empty() ? "<none>" : fs::path_to_string(info.destination_path));
    return false;
  }
  Log().info("ProcessSelectedModelsInfo: Model ready, selected type:{}", Describe(info));
  return true;
}

bool ModelChoice::SelectModelByVersion(const SelectedModelInfo& info) {
  const ModelType type = info.model_type;
  const DeviceType side = DeviceTypeOf(info.is_outbound);
  const auto [from, to] = AccentsOf(info);
  // Must be read before the selection below changes it. The comparison of the two names decides
  // whether anything has to be loaded.
  const std::string before = model_discovery_->GetSelectedModelFile(type, side);
  if (!model_discovery_->SelectModelByVersion(type, side, info.model_version, from, to,
                                              info.destination_path))
    return false;
  const std::string file_name = model_discovery_->GetSelectedModelFile(type, side);
  Log().info("EngineService::SelectModelByVersion: type:{} dir:{} version:{} {}", GetEnumName(type),
             ShortDirectionName(side), info.model_version,
             file_name == before ? "already selected, skipping reload" : "queued for reload");
  // Choosing the selected file again queues nothing, but still counts as success, so the caller
  // has a status to consider. For a new file, ReloadWhenIdle also goes through the queue with the
  // present session count, so an idle direction needn't wait for the next session event.
  if (file_name != before) ReloadWhenIdle(type, side, fs::to_path(file_name));
  return true;
}

// ---- A finished download ---------------------------------------------------------------------------------

void ModelChoice::HandleModelReadyFromSdk(const SelectedModelInfo& info) {
  if (info.is_download_required) {
    Log().warn("HandleModelReadyFromSdk: Model download required, ignoring");
    return;
  }
  const ModelType type = info.model_type;
  const DeviceType side = DeviceTypeOf(info.is_outbound);
  // Done before the catalogue is checked, because the download is over in either case. A stale
  // entry would make AwaitDownload skip the same version later.
  model_switch_state_.RemovePendingModel(type, side);
  if (!HasCatalogue("ApplyRequestedModel")) return;
  // The limit is set before the model is applied, so it already holds for that step.
  model_discovery_->SetKeepLastN(info.model_retentions_limit);
  if (model_discovery_->ApplyRequestedModel(type, side, info.destination_path))
    ReloadWhenIdle(type, side, info.destination_path);
  Log().info("HandleModelReadyFromSdk: Model selected for type:{} dir:{}", GetEnumName(type),
             ShortDirectionName(side));
  const std::optional<ModelParams> selected = Selected(type, side);
  // The selection is read again after the reload and compared by file name, not taken from info.
  if (!selected || selected->file_name != info.destination_path.filename()) return;  // it has gone again
  const ModelReadyStatus status = ReadyStatus(type, side);
  // ReloadWhenIdle may have told the owner already. If it left accent translation for the
  // microphone aside and reported that, told_ holds the same status now, and it isn't sent twice.
  if (IsNews(Stage::Downloaded, status)) Tell({status});
}

// ---- The selection ---------------------------------------------------------------------------------------

void ModelChoice::Reset() {
  // Both are cleared before the catalogue is looked at, so they are forgotten even when there is
  // none. With told_ empty, the next group hears of a model although the last one was told the
  // same.
  model_switch_state_.Clear();
  told_.clear();
  if (!model_discovery_) {
    Log().warn("EngineService::HandleDeactivation: model_discovery_ is null");
    return;
  }
  // Without packaged models the catalogue makes no new selection, and this group's would pass to the next
  // user.
  if (!model_discovery_->FetchModels(/*include_dynamic=*/false)) model_discovery_->ClearSelection();
}

std::string ModelChoice::GetSelectedModelFileAt() const {
  return model_discovery_ ? model_discovery_->GetSelectedModelFile(kAt, DeviceType::Microphone) : "";
}

// A product without a selection gives an empty string, as does a missing catalogue. Accent
// translation is asked for the microphone only, the other two products for both sides.
void ModelChoice::GetSelectedModelsVersion(std::string& at, std::string& nc_inbound, std::string& nc_outbound,
                                           std::string& se_inbound, std::string& se_outbound) const {
  at = SelectedVersion(kAt, DeviceType::Microphone);
  nc_inbound = SelectedVersion(ModelType::NoiseCancellation, DeviceType::Speaker);
  nc_outbound = SelectedVersion(ModelType::NoiseCancellation, DeviceType::Microphone);
  se_inbound = SelectedVersion(ModelType::SpeechEnhancement, DeviceType::Speaker);
  se_outbound = SelectedVersion(ModelType::SpeechEnhancement, DeviceType::Microphone);
}

// The operation is just the name that the log shows. Callers return on false, since they use the
// catalogue unchecked afterwards.
bool ModelChoice::HasCatalogue(std::string_view operation) const {
  if (!model_discovery_) Log().error("EngineService::{}: model_discovery_ is null", operation);
  return model_discovery_.has_value();
}

// Copes with a missing catalogue, so queries may come before Initialize and simply find nothing.
std::optional<ModelParams> ModelChoice::Selected(ModelType type, DeviceType side) const {
  return model_discovery_ ? model_discovery_->GetSelectedModel(type, side) : std::nullopt;
}

std::string ModelChoice::SelectedVersion(ModelType type, DeviceType side) const {
  const std::optional<ModelParams> selected = Selected(type, side);
  return selected ? selected->version.text : "";
}

// ---- Telling the owner -----------------------------------------------------------------------------------

ModelReadyStatus ModelChoice::ReadyStatus(ModelType type, DeviceType side) const {
  return {.model_type = type, .is_outbound = IsMic(side), .model_version = SelectedVersion(type, side)};
}

// The rule is in the header.
bool ModelChoice::IsNews(Stage stage, const ModelReadyStatus& status) const {
  if (stage == Stage::Loaded) return true;
  // A reload kept in the queue is worth telling only for accent translation on the microphone.
  if (stage == Stage::LeftAside) return status.model_type == kAt && status.is_outbound;
  // A choice with no reload waiting is told even when it repeats the last status, so the cloud
  // half gets an answer to each such choice.
  if (stage == Stage::Chosen && !IsReloadQueued(status)) return true;
  // A direction that holds a request will load the model itself and report it then as loaded, so a
  // message now would come too early. Without a request nothing will load soon, and the status is
  // told once: noise cancellation 2.0, chosen again while still queued, stays silent the second
  // time.
  const bool will_load = directions_[DeviceTypeOf(status.is_outbound)].synthesis_state.has_value();
  return !will_load && !WasTold(status);
}

// Compares the path of the selected model with the queued one, not the version in the status.
// Without a selection nothing counts as queued.
bool ModelChoice::IsReloadQueued(const ModelReadyStatus& status) const {
  const DeviceType side = DeviceTypeOf(status.is_outbound);
  const std::optional<ModelParams> selected = Selected(status.model_type, side);
  return selected && model_switch_state_.IsSamePathQueuedForReload(status.model_type, side, selected->path);
}

// Only the last status for the key counts. After 1.0 and then 2.0, a return to 1.0 is not yet
// told.
bool ModelChoice::WasTold(const ModelReadyStatus& status) const {
  const auto last = told_.find(KeyOf(status));
  return last != told_.end() && last->second == status;
}

void ModelChoice::Tell(const Statuses& statuses) {
  // Recorded before the callback runs, so a call that comes back from it already sees these
  // statuses as told. They are recorded without a callback too. If a list has two for one key, the
  // later one stays.
  for (const ModelReadyStatus& status : statuses) told_[KeyOf(status)] = status;
  if (!statuses.empty() && callbacks_.on_model_readiness) callbacks_.on_model_readiness(statuses);
}

}  // namespace talvo::control
