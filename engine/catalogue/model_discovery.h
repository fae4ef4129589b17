// The catalogue of model files on this machine: it finds them, sorts them by what they are for, and answers
// which one to use.
//
//   ModelDiscovery catalogue(models_dir);
//   catalogue.FetchModels(/*include_dynamic=*/true);
//   const ModelType product = ModelType::NoiseCancellation;
//   const auto model =
//       catalogue.GetBestModel(product, DeviceType::Microphone, ModelAccent::BASE, ModelAccent::US);
//   if (!model) ...
//   const auto key =
//       catalogue.ResolveEffectiveKey(product, *model, VoiceType::Masculine, model->masculine_key);
//
// It also remembers which model each direction of the engine uses: its selection. Entries are handed out as
// copies. Nothing throws; what is wrong with a directory or file is logged. One thread uses a catalogue at a
// time; only the overrides may be read and replaced by any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "catalogue/model_config.h"
#include "catalogue/model_params.h"
#include "catalogue/packaged_models.h"

namespace talvo {

// A model that the account service has chosen for the user, or whose file has just been downloaded.
struct SelectedModelInfo {
  ModelType model_type = ModelType::NoiseCancellation;
  bool is_download_required = false;  // the file isn't there yet
  std::string model_version;
  bool is_outbound = false;
  std::string source_accent;  // for ParseModelAccent()
  std::string target_accent;
  std::int32_t model_retentions_limit = 0;  // how many downloaded files to keep of this product and direction
  std::filesystem::path destination_path;
  std::string ml_model_key;  // for a model on the vendor's servers
  bool is_dynamic = false;
};

class ModelDiscovery {
 public:
  // With a configuration directory, overrides are read from "model_config.json" there; with a directory for
  // downloaded models too, model files of older versions are moved into that one.
  explicit ModelDiscovery(const std::string& models_dir, const std::string& config_dir = "",
                          const std::string& dyn_models_dir = "");

  // Reads the directories anew. With the downloaded models the selection stays; without them it is made anew
  // from the best models. False when there is no model at all.
  bool FetchModels(bool include_dynamic);

  // ---- What there is. Lists begin with the newest version.
  std::vector<ModelParams> GetAvailableModels(ModelType type) const;
  std::size_t GetModelCount() const;
  std::optional<ModelParams> FindModelByFile(const std::string& file_name) const;

  // ---- What to use
  // The newest model that fits and whose file is still there. Voice products rather get one for another
  // direction or accent than none. Accents count for accent translation alone.
  std::optional<ModelParams> GetBestModel(ModelType type, DeviceType side, ModelAccent accent_in,
                                          ModelAccent accent_out) const;
  // The same, or a default ModelParams.
  ModelParams GetModelParams(ModelType type, DeviceType side, ModelAccent accent_in,
                             ModelAccent accent_out) const;
  // The key to load from the model's file: the preferred one or, in older files, the one that served for it.
  std::optional<std::string> ResolveEffectiveKey(ModelType type, const ModelParams& model, VoiceType voice,
                                                 const std::string& preferred_key) const;
  // Products whose model key depends on the kind of audio device.
  static bool IsDeviceAwareModelType(ModelType type);

  // ---- The selection
  // When selections don't apply to the user, accent translation gets the newest model for enrolled voices.
  std::optional<ModelParams> GetSelectedModel(ModelType type, DeviceType side,
                                              bool selection_applies = true) const;
  std::string GetSelectedModelFile(ModelType type, DeviceType side) const;
  bool RemoveSelectedModel(ModelType type, DeviceType side);
  void ClearSelection() { selected_models_.clear(); }
  PackagedModels GetPackagedModels() const;

  // ---- Choosing. False when the selection stays as it was. Choosing a file also deletes the old downloads
  // of its product and direction; never a packaged file, the chosen one, or that of the other direction.

  // The version's text must be the same. The path's name tells the range of speech enhancement.
  bool SelectModelByVersion(ModelType type, DeviceType side, const std::string& version,
                            ModelAccent accent_in, ModelAccent accent_out,
                            const std::filesystem::path& requested_path);
  // The file must lie in one of the two directories. It may have arrived since the last FetchModels().
  bool ApplyRequestedModel(ModelType type, DeviceType side, const std::filesystem::path& path);
  // A model on the vendor's servers, which has no file.
  bool RegisterRemoteModel(ModelType type, DeviceType side, const std::string& version,
                           const std::string& ml_model_key, bool dynamic, ModelAccent accent_in,
                           ModelAccent accent_out);
  // How many of the downloads that were modified last stay in any case; a negative number keeps all.
  void SetKeepLastN(std::int32_t count) { keep_last_n_ = count; }

  // ---- Overrides. New ones reach the catalogue's entries with the next FetchModels().
  void ApplyModelConfigOverrides(const std::string& text) { overrides_.ApplyModelConfigOverrides(text); }
  std::optional<ModelConfigOverrides> GetModelConfigOverrides(ModelType type) const {
    return overrides_.GetModelConfigOverrides(type);
  }

 private:
  using Models = std::vector<ModelParams>;

  bool IsDirectoryValid() const;
  bool ScanDirectory(const std::string& directory, bool packaged);
  bool ProcessModelFile(const std::filesystem::path& path, bool packaged);
  void SortModelsByVersion();
  void PrepareSelectedModels();
  void LogModelsSummary() const;
  const Models& List(ModelType type) const;

  // ---- model_maintenance.cpp
  void Select(ModelType type, DeviceType side, ModelParams model);
  void MaintainLastNModels(ModelType type, DeviceType side, const std::string& keep_file_name);
  std::vector<std::filesystem::path> DownloadsNewestFirst(ModelType type, DeviceType side) const;
  void DeleteDownload(ModelType type, const std::filesystem::path& file);

  const std::string models_dir_;
  const std::string dyn_models_dir_;
  ModelConfigTable overrides_;
  std::map<ModelType, Models> models_;
  std::map<std::pair<ModelType, DeviceType>, std::optional<ModelParams>> selected_models_;
  std::int32_t keep_last_n_ = 3;
};

}  // namespace talvo
