// The cloud half's view of the model files: which are on disk, which the user needs, and the downloads that
// bring the missing ones. Each account client has one. It goes by the files' names and never loads a model.
//
//   models.set_selected_models(selected);
//   models.schedule_model_download(missing);  // posts ModelDownloadStarted, then ModelReady or ...Failed
//
// A model file is code: its network runs in the host's process. So
//   - a download with a digest gets its name only after it has matched;
//   - one without a digest is made only over TLS;
//   - whatever a service calls it, it is one file directly in the directory of downloaded models.
// The service is trusted for address and digest, and files that are found on disk are not checked.
//
// Any thread may call, but the owner doesn't schedule downloads while it stops them.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "messaging/queue.h"
#include "model_service/packaged_models.h"
#include "types/models.h"
#include "types/user_error.h"
#include "utils/download/download_manager.h"

namespace talvo_sdk::model_service {

using types::structs::ModelInfo;

struct ModelDirectories {
  std::filesystem::path models;          // shipped with the application: the packaged models
  std::filesystem::path dynamic_models;  // downloaded
};

// What an account client has chosen for its user, and when and how fast missing files may be fetched.
struct ModelSelection {
  std::vector<ModelInfo> models;
  std::optional<download::DownloadTimeWindow> time_window = {};
  std::optional<std::uint64_t> speed_limit_in_kbps = {};  // KiB per second
};

// Whether a name from a service may become that of a model file: it leads nowhere but to one file of a
// directory, and not to a partial one.
bool is_plain_file_name(std::string_view name);

// What the log, the download queue and telemetry call a model: "AT", "OB-NC", "SE-ST" and so on.
std::string short_code(const ModelInfo& model);

class ModelService {
 public:
  // Touches no file and starts nothing.
  ModelService(tasks::Runtime& runtime, ModelDirectories directories, messaging::Sender sender);

  // ---- The models chosen for the user. A finished download clears `is_download_required` in them.

  std::vector<ModelInfo> get_selected_models() const;
  void set_selected_models(std::vector<ModelInfo> models);

  // ---- The files

  // In either directory.
  bool model_file_exists(std::string_view name) const;
  // Where the file is, else where a download would put it. A downloaded file goes before a packaged one.
  std::filesystem::path model_file_path(std::string_view name) const;
  // None for a name that is no model's.
  std::optional<ModelInfo> model_info_from_filename(std::string_view name) const;

  // These fail when the directory of the packaged models can't be read.
  Expected<PackagedModelFiles, user::UserError> get_packaged_model_files() const;
  // The files in use: of each kind the first of these models that is on disk, else the first packaged one.
  Expected<PackagedModels, user::UserError> get_models_for_request(
      const std::vector<ModelInfo>& models) const;
  // The same for the selected models.
  Expected<PackagedModels, user::UserError> get_models_for_heartbeat() const;
  // Likewise the versions in use, under "NC", "AT", "STT" and "PII".
  Expected<std::map<std::string, std::string>, user::UserError> resolve_telemetry_model_versions(
      const std::vector<ModelInfo>& models) const;

  // ---- Downloads

  // Returns at once. A model that can't or mustn't be downloaded is skipped with a warning.
  void schedule_model_download(const std::vector<ModelInfo>& models);
  // When it returns, nothing is downloaded or posted any more. A later download goes on where this one was.
  void stop_downloads();
  void set_download_time_window(std::optional<download::DownloadTimeWindow> window);
  void set_download_throttle_speed(std::optional<std::uint64_t> kbps);

 private:
  // ---- downloads.cpp

  void ensure_dynamic_models_dir() const;
  bool may_download(const ModelInfo& model) const;
  void handle_download_event(const download::DownloadEvent& event);
  void handle_download_completed(ModelInfo model);
  std::vector<ModelInfo> mark_as_present(const std::filesystem::path& file);
  void post(messaging::Messages message, std::string_view name) const;

  const ModelDirectories directories_;
  const messaging::Sender sender_;

  mutable std::mutex mutex_;
  std::vector<ModelInfo> selected_models_;

  download::DownloadManager download_manager_;  // last, because its processor uses the others until it ends
};

}  // namespace talvo_sdk::model_service
