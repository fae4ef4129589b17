// The operations of the catalogue that choose another model, and clear old downloads away as they do.
#include <algorithm>
#include <functional>
#include <system_error>
#include <utility>

#include "catalogue/model_discovery.h"
#include "common/direction.h"
#include "common/files.h"
#include "common/log.h"

namespace talvo {
namespace {

bool HasFiles(ModelType type) {
  return type >= ModelType::NoiseCancellation && type <= ModelType::EOC &&
         type != ModelType::LanguageTranslation;
}

std::string FileNameOf(const std::filesystem::path& path) {
  return fs::path_to_string(path.filename());
}

// Two products have several files of one version: for other accents, or with another range.
bool IsVariant(const ModelParams& model, ModelAccent accent_in, ModelAccent accent_out,
               const std::filesystem::path& requested_path) {
  if (model.model_type == ModelType::AccentTranslation)
    return model.accent_in == accent_in && model.accent_out == accent_out;
  if (model.model_type == ModelType::SpeechEnhancement && !requested_path.empty())
    return model.range == ParseModelRange(FileNameOf(requested_path));
  return true;
}

}  // namespace

// ---- Choosing --------------------------------------------------------------------------------------------

bool ModelDiscovery::SelectModelByVersion(ModelType type, DeviceType side, const std::string& version,
                                          ModelAccent accent_in, ModelAccent accent_out,
                                          const std::filesystem::path& requested_path) {
  if (!HasFiles(type)) {
    Log().warn("ModelDiscovery::SelectModelByVersion model_type:{} not supported", GetEnumName(type));
    return false;
  }
  for (const ModelParams& model : GetAvailableModels(type)) {
    if (DeviceTypeOf(model.outbound) != side || model.version.text != version) continue;
    if (!IsVariant(model, accent_in, accent_out, requested_path)) continue;
    if (!FileExists(model)) {
      Log().warn("ModelDiscovery::SelectModelByVersion: file not found on disk, skipping: {}",
                 model.file_name);
      continue;
    }
    Select(type, side, model);
    Log().info("ModelDiscovery::SelectModelByVersion type:{} dir:{} version:{} file:{} selected",
               GetEnumName(type), ShortDirectionName(side), version, model.file_name);
    return true;
  }
  Log().warn("ModelDiscovery::SelectModelByVersion type:{} dir:{} version:{} not found", GetEnumName(type),
             ShortDirectionName(side), version);
  return false;
}

bool ModelDiscovery::ApplyRequestedModel(ModelType type, DeviceType side, const std::filesystem::path& path) {
  Log().debug(
      "ModelDiscovery::ApplyRequestedModel validating path:'{}' against allowed dirs: models_dir_='{}', "
      "dyn_models_dir_='{}'",
      fs::path_to_string(path), models_dir_, dyn_models_dir_);
  if (!fs::validate_path_within_dirs(path, {models_dir_, dyn_models_dir_})) {
    Log().error(
        "ModelDiscovery::ApplyRequestedModel type:{} dir:{} path:'{}' - path is not within allowed "
        "directories",
        GetEnumName(type), ShortDirectionName(side), fs::path_to_string(path));
    return false;
  }
  const std::string file_name = FileNameOf(path);
  if (GetSelectedModelFile(type, side) == file_name) return false;

  if (!FindModelByFile(file_name) && ProcessModelFile(path, /*packaged=*/true)) SortModelsByVersion();
  const std::optional<ModelParams> model = FindModelByFile(file_name);
  if (model) {
    Select(type, side, *model);
  } else {
    Log().error(
        "ModelDiscovery::ApplyRequestedModel type:{} dir:{} file:'{}' - model not found and failed to "
        "process",
        GetEnumName(type), ShortDirectionName(side), file_name);
  }
  Log().info("ModelDiscovery::ApplyRequestedModel type:{} dir:{} file:'{}' result:{}", GetEnumName(type),
             ShortDirectionName(side), file_name, model.has_value());
  return model.has_value();
}

bool ModelDiscovery::RegisterRemoteModel(ModelType type, DeviceType side, const std::string& version,
                                         const std::string& ml_model_key, bool dynamic, ModelAccent accent_in,
                                         ModelAccent accent_out) {
  if (ml_model_key.empty()) {
    Log().warn("ModelDiscovery::RegisterRemoteModel: empty ml_model_key for type:{} dir:{} version:{}",
               GetEnumName(type), ShortDirectionName(side), version);
    return false;
  }
  selected_models_[{type, side}] = ModelParams{.model_type = type,
                                               .accent_in = accent_in,
                                               .accent_out = accent_out,
                                               .file_name = "remote:" + version,
                                               .version = Version(version),
                                               .outbound = IsMic(side),
                                               .dynamic = dynamic,
                                               .ml_model_key = ml_model_key};
  Log().info("ModelDiscovery::RegisterRemoteModel type:{} dir:{} version:{} ml_model_key:{}",
             GetEnumName(type), ShortDirectionName(side), version, ml_model_key);
  return true;
}

void ModelDiscovery::Select(ModelType type, DeviceType side, ModelParams model) {
  MaintainLastNModels(type, side, model.file_name);
  selected_models_[{type, side}] = std::move(model);
}

// ---- Old downloads ---------------------------------------------------------------------------------------

void ModelDiscovery::MaintainLastNModels(ModelType type, DeviceType side, const std::string& keep_file_name) {
  if (keep_last_n_ < 0) return;
  const DeviceType other_side = DeviceTypeOf(!IsMic(side));
  const std::vector<std::filesystem::path> downloads = DownloadsNewestFirst(type, side);
  for (auto i = static_cast<std::size_t>(keep_last_n_); i < downloads.size(); ++i) {
    const std::string file_name = FileNameOf(downloads[i]);
    if (file_name == keep_file_name) continue;
    if (file_name == GetSelectedModelFile(type, other_side)) {
      Log().info("ModelDiscovery::MaintainLastNModels: skipping '{}' — still selected by {} pipeline",
                 file_name, DirectionName(other_side));
      continue;
    }
    DeleteDownload(type, downloads[i]);
  }
}

std::vector<std::filesystem::path> ModelDiscovery::DownloadsNewestFirst(ModelType type,
                                                                        DeviceType side) const {
  std::error_code error;
  const std::filesystem::path directory = fs::to_path(dyn_models_dir_);
  // Where a host names one directory for both kinds, nothing tells a download from a packaged file.
  if (directory.empty() || std::filesystem::equivalent(directory, fs::to_path(models_dir_), error)) return {};

  std::vector<std::filesystem::path> downloads;
  std::map<std::filesystem::path, std::filesystem::file_time_type> modified;
  for (const ModelParams& model : List(type)) {
    if (DeviceTypeOf(model.outbound) != side) continue;
    const std::filesystem::path file = directory / model.file_name;
    const auto time = std::filesystem::last_write_time(file, error);
    // A name that lies in both directories has two entries, and still one download.
    if (!error && modified.emplace(file, time).second) downloads.push_back(file);
  }
  std::ranges::stable_sort(downloads, std::greater(), [&](const auto& file) { return modified.at(file); });
  return downloads;
}

// A file that can't be deleted stays in the catalogue, and gets its next turn with the next choice.
void ModelDiscovery::DeleteDownload(ModelType type, const std::filesystem::path& file) {
  const std::string file_name = FileNameOf(file);
  Log().info("ModelDiscovery::MaintainLastNModels Delete file:{}", file_name);
  std::error_code error;
  if (!std::filesystem::remove(file, error)) return;
  // A packaged file of the same name keeps its entries.
  std::erase_if(models_[type],
                [&](const ModelParams& model) { return model.file_name == file_name && !FileExists(model); });
}

}  // namespace talvo
