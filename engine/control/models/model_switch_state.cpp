// Both tables are ordered by product, which is the order in which reloads are applied.
#include "control/models/model_switch_state.h"

#include "common/direction.h"
#include "common/files.h"
#include "common/log.h"

namespace talvo::control {

void ModelSwitchState::QueueModelReload(ModelType type, bool outbound, const std::filesystem::path& path) {
  reload_queue_[{type, outbound}] = path;
}

bool ModelSwitchState::ModelReloadRequired(ModelType type, bool outbound) const {
  return reload_queue_.contains({type, outbound});
}

bool ModelSwitchState::IsSamePathQueuedForReload(ModelType type, bool outbound,
                                                 const std::filesystem::path& path) const {
  const auto queued = reload_queue_.find({type, outbound});
  const bool same = queued != reload_queue_.end() && queued->second == path;
  Log().info("IsSamePathQueuedForReload: type:{} dir:{} path:{} -> {}", GetEnumName(type),
             ShortDirectionName(outbound), fs::path_to_string(path), same ? "yes" : "no");
  return same;
}

ModelSwitchState::Reloads ModelSwitchState::UpdateSessionCount(std::uint64_t count, bool is_mic) {
  session_counts_[is_mic ? 0 : 1] = count;
  if (count > 0) return {};
  Reloads due = reload_queue_;
  std::erase_if(due, [&](const auto& reload) { return reload.first.second != is_mic; });
  return due;
}

void ModelSwitchState::AddPendingModel(const SelectedModelInfo& info) {
  pending_models_[{info.model_type, info.is_outbound}] = info;
}

std::optional<SelectedModelInfo> ModelSwitchState::PendingModel(ModelType type, bool outbound) const {
  const auto pending = pending_models_.find({type, outbound});
  return pending == pending_models_.end() ? std::nullopt : std::optional(pending->second);
}

bool ModelSwitchState::IsSamePendingModel(ModelType type, bool outbound, const std::string& version) const {
  const std::optional<SelectedModelInfo> pending = PendingModel(type, outbound);
  return pending && pending->model_version == version;
}

bool ModelSwitchState::HasPendingQsiModel() const {
  return PendingModel(ModelType::STT, true) || PendingModel(ModelType::PII, true) ||
         PendingModel(ModelType::EOC, true);
}

void ModelSwitchState::Clear() {
  pending_models_.clear();
  reload_queue_.clear();
}

}  // namespace talvo::control
