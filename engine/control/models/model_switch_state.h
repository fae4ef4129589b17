// What waits, because no model may be swapped under a running call: reloads wait for their direction to
// become idle, and chosen models for their download. There is at most one of each per product and direction.
//
// It is used on the SDK thread.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "catalogue/model_discovery.h"
#include "common/direction.h"

namespace talvo::control {

constexpr bool IsSpeechIntelligenceModel(ModelType type) {
  return type == ModelType::STT || type == ModelType::PII || type == ModelType::EOC;
}

class ModelSwitchState {
 public:
  using Key = std::pair<ModelType, DeviceType>;
  // A path tells what a reload was queued for. The reload itself takes what is selected by then.
  using Reloads = std::map<Key, std::filesystem::path>;

  // ---- Reloads
  void QueueModelReload(ModelType type, DeviceType side, const std::filesystem::path& path);
  void RemoveFromReloadQueue(ModelType type, DeviceType side) { reload_queue_.erase({type, side}); }
  bool ModelReloadRequired(ModelType type, DeviceType side) const;
  bool IsSamePathQueuedForReload(ModelType type, DeviceType side, const std::filesystem::path& path) const;

  // ---- Calls
  // Gives the reloads that are due now, which are the direction's when it has become idle. They stay queued.
  Reloads UpdateSessionCount(std::uint64_t count, DeviceType side);
  std::uint64_t SessionCount(DeviceType side) const { return session_counts_[IsMic(side) ? 0 : 1]; }

  // ---- Downloads
  void AddPendingModel(const SelectedModelInfo& info);
  void RemovePendingModel(ModelType type, DeviceType side) { pending_models_.erase({type, side}); }
  std::optional<SelectedModelInfo> PendingModel(ModelType type, DeviceType side) const;
  bool IsSamePendingModel(ModelType type, DeviceType side, const std::string& version) const;
  bool HasPendingModels() const { return !pending_models_.empty(); }
  bool HasPendingQsiModel() const;

  // Forgets reloads and downloads. The calls go on.
  void Clear();

 private:
  Reloads reload_queue_;
  std::array<std::uint64_t, 2> session_counts_{};
  std::map<Key, SelectedModelInfo> pending_models_;
};

}  // namespace talvo::control
