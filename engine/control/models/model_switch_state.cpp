// Both tables are ordered by product, which is the order in which reloads are applied.
#include "control/models/model_switch_state.h"

#include "common/files.h"
#include "common/log.h"

namespace talvo::control {

void ModelSwitchState::QueueModelReload(ModelType type, DeviceType side, const std::filesystem::path& path) {
  reload_queue_[{type, side}] = path;
}

bool ModelSwitchState::ModelReloadRequired(ModelType type, DeviceType side) const {
  return reload_queue_.contains({type, side});
}

bool ModelSwitchState::IsSamePathQueuedForReload(ModelType type, DeviceType side,
                                                 const std::filesystem::path& path) const {
  const auto queued = reload_queue_.find({type, side});
  const bool same = queued != reload_queue_.end() && queued->second == path;
  Log().info("IsSamePathQueuedForReload: type:{} dir:{} path:{} -> {}", GetEnumName(type),
             ShortDirectionName(side), fs::path_to_string(path), same ? "yes" : "no");
  return same;
}

ModelSwitchState::Reloads ModelSwitchState::UpdateSessionCount(std::uint64_t count, DeviceType side) {
  session_counts_[IsMic(side) ? 0 : 1] = count;
  if (count > 0) return {};
  Reloads due = reload_queue_;
  std::erase_if(due, [&](const auto& reload) { return reload.first.second != side; });
  return due;
}

void ModelSwitchState::AddPendingModel(const SelectedModelInfo& info) {
  pending_models_[{info.model_type, DeviceTypeOf(info.is_outbound)}] = info;
}

std::optional<SelectedModelInfo> ModelSwitchState::PendingModel(ModelType type, DeviceType side) const {
  const auto pending = pending_models_.find({type, side});
  return pending == pending_models_.end() ? std::nullopt : std::optional(pending->second);
}

bool ModelSwitchState::IsSamePendingModel(ModelType type, DeviceType side, const std::string& version) const {
  const std::optional<SelectedModelInfo> pending = PendingModel(type, side);
  return pending && pending->model_version == version;
}

bool ModelSwitchState::HasPendingQsiModel() const {
  constexpr DeviceType kSide = DeviceType::Microphone;
  return PendingModel(ModelType::STT, kSide) || PendingModel(ModelType::PII, kSide) ||
         PendingModel(ModelType::EOC, kSide);
}

void ModelSwitchState::Clear() {
  pending_models_.clear();
  reload_queue_.clear();
}

}  // namespace talvo::control
