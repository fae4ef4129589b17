// Lists are sorted with the newest version first, so the first model that fits is the best.
#include "catalogue/model_discovery.h"

#include <algorithm>
#include <exception>
#include <system_error>
#include <tuple>

#include "catalogue/model_files.h"
#include "catalogue/model_migration.h"
#include "common/direction.h"
#include "common/files.h"
#include "common/log.h"

namespace talvo {
namespace {

// Language translation has no model files.
constexpr ModelType kCatalogued[] = {ModelType::AccentTranslation,
                                     ModelType::NoiseCancellation,
                                     ModelType::SpeechEnhancement,
                                     ModelType::STT,
                                     ModelType::PII,
                                     ModelType::EOC};

bool IsCatalogued(ModelType type) {
  return std::ranges::count(kCatalogued, type) > 0;
}

bool IsVoiceProduct(ModelType type) {
  return type == ModelType::AccentTranslation || type == ModelType::NoiseCancellation ||
         type == ModelType::SpeechEnhancement;
}

bool Fits(const ModelParams& model, DeviceType side, ModelAccent accent_in, ModelAccent accent_out) {
  if (!IsVoiceProduct(model.model_type)) return true;
  if (model.model_type != ModelType::AccentTranslation) return DeviceTypeOf(model.outbound) == side;
  // The caller's accent isn't known, so inbound models take any.
  return model.accent_out == accent_out && (IsMic(side) ? model.accent_in == accent_in : model.dynamic);
}

void LogFailedScan(const std::exception& error, bool packaged) {
  if (!packaged) {
    Log().error("ModelDiscovery::ScanDynamicModelsDirectory error: {}", error.what());
  } else if (dynamic_cast<const std::filesystem::filesystem_error*>(&error)) {
    Log().error("ModelDiscovery::ScanModelsDirectory: Filesystem error: {}", error.what());
  } else {
    Log().error("ModelDiscovery::ScanModelsDirectory: Unexpected error: {}", error.what());
  }
}

// The newest of a product's models, for a request that none of them fits.
std::optional<ModelParams> Fallback(const std::vector<ModelParams>& models, ModelType type,
                                    ModelAccent accent_in, ModelAccent accent_out) {
  if (models.empty()) {
    Log().info("ModelDiscovery::GetBestModel: No models available for type: {}", GetEnumName(type));
    return std::nullopt;
  }
  const ModelParams& newest = models.front();
  if (!FileExists(newest)) {
    Log().warn("ModelDiscovery::GetBestModel: Fallback {} model file not found on disk: {}",
               GetShortName(type), newest.file_name);
    return std::nullopt;
  }
  if (type == ModelType::AccentTranslation) {
    Log().info(
        "ModelDiscovery::GetBestModel: Accent combination {}.{} not found, returning latest AT model: {} "
        "(v{}, {})",
        GetEnumName(accent_in), GetEnumName(accent_out), newest.file_name, newest.version.text,
        GetEnumName(newest.provider));
  } else {
    Log().debug("ModelDiscovery::GetBestModel: Using fallback {} model: {} (outbound:{})", GetShortName(type),
                newest.file_name, newest.outbound);
  }
  return newest;
}

bool HasKey(const ModelParams& model, const std::string& key) {
  return std::ranges::count(model.model_keys, key) > 0;
}

// Older files of speech enhancement hold one model for all devices.
std::optional<std::string> OlderEnhancementKey(const ModelParams& model, const std::string& absent_key) {
  const std::string key = "snc_model";
  if (HasKey(model, key)) {
    Log().warn("ResolveEffectiveKey SE: '{}' absent — falling back to '{}'", absent_key, key);
    return key;
  }
  Log().warn("ResolveEffectiveKey SE: neither '{}' nor fallback '{}' present in model keys — no usable key",
             absent_key, key);
  return std::nullopt;
}

// Those of the other products hold one for each voice.
std::optional<std::string> OlderVoiceKey(const ModelParams& model, VoiceType voice,
                                         const std::string& absent_key) {
  const std::string key = voice == VoiceType::Feminine ? "Feminine" : "Masculine";
  if (HasKey(model, key)) {
    Log().warn("ResolveEffectiveKey AT: '{}' absent in metadata — falling back to legacy '{}'", absent_key,
               key);
    return key;
  }
  Log().warn("ResolveEffectiveKey AT: neither '{}' nor legacy '{}' present in metadata — no usable key",
             absent_key, key);
  return std::nullopt;
}

}  // namespace

// ---- Finding models --------------------------------------------------------------------------------------

ModelDiscovery::ModelDiscovery(const std::string& models_dir, const std::string& config_dir,
                               const std::string& dyn_models_dir)
    : models_dir_(models_dir), dyn_models_dir_(dyn_models_dir) {
  if (models_dir.empty()) {
    Log().error("ModelDiscovery: Empty models directory provided");
    return;
  }
  Log().info(
      "ModelDiscovery: Initialized with models directory: {}, config directory: {}, dyn_models directory: {}",
      models_dir, config_dir, dyn_models_dir);
  if (config_dir.empty()) return;
  overrides_.LoadModelConfigs(fs::join(config_dir, "model_config.json"));
  if (!dyn_models_dir.empty()) MigrateV4Models(config_dir, dyn_models_dir, models_dir);
}

bool ModelDiscovery::FetchModels(bool include_dynamic) {
  if (!IsDirectoryValid()) {
    Log().error("ModelDiscovery::FetchModels: Models directory '{}' is not valid or accessible", models_dir_);
    return false;
  }
  models_.clear();
  bool found = ScanDirectory(models_dir_, /*packaged=*/true);
  if (include_dynamic) found |= ScanDirectory(dyn_models_dir_, /*packaged=*/false);
  if (!found) {
    Log().warn("ModelDiscovery::FetchModels: No valid models found in directory: {}", models_dir_);
    return false;
  }
  SortModelsByVersion();
  if (!include_dynamic) PrepareSelectedModels();
  LogModelsSummary();
  return true;
}

bool ModelDiscovery::IsDirectoryValid() const {
  if (models_dir_.empty()) return false;
  std::error_code error;
  const std::filesystem::file_status status = std::filesystem::status(fs::to_path(models_dir_), error);
  if (std::filesystem::is_directory(status)) return true;
  if (status.type() == std::filesystem::file_type::not_found) {
    Log().error("ModelDiscovery::IsDirectoryValid: Directory '{}' does not exist", models_dir_);
  } else if (error) {
    Log().error("ModelDiscovery::IsDirectoryValid: Error checking directory '{}': {}", models_dir_,
                error.message());
  } else {
    Log().error("ModelDiscovery::IsDirectoryValid: Path '{}' is not a directory", models_dir_);
  }
  return false;
}

bool ModelDiscovery::ScanDirectory(const std::string& directory, bool packaged) try {
  // Until the first download there need be no directory for downloads.
  if (!packaged && !std::filesystem::exists(fs::to_path(directory))) return false;
  const std::vector<std::filesystem::path> files = ModelFilesIn(fs::to_path(directory));
  std::size_t found = 0;
  for (const std::filesystem::path& file : files) found += ProcessModelFile(file, packaged) ? 1 : 0;
  Log().debug("ModelDiscovery::ScanDirectory: {}: Processed {} files, found {} valid models", directory,
              files.size(), found);
  return found > 0;
} catch (const std::exception& error) {
  LogFailedScan(error, packaged);
  return false;
}

bool ModelDiscovery::ProcessModelFile(const std::filesystem::path& path, bool packaged) {
  Models models = ModelsFromFileName(fs::path_to_string(path.filename()));
  if (models.empty()) {
    Log().debug("ModelDiscovery: Skipped non-matching file: {}", path.filename().string());
    return false;
  }
  const ModelType type = models.front().model_type;
  const std::vector<std::string> model_keys = GetModelKeys(fs::path_to_string(path));
  const bool dynamic = type == ModelType::AccentTranslation && IsDynamicModel(fs::path_to_string(path));
  if (dynamic) {
    models.push_back(models.front());
    models.back().outbound = false;
  }
  const auto overrides = IsVoiceProduct(type) ? GetModelConfigOverrides(type) : std::nullopt;
  for (ModelParams& model : models) {
    model.dynamic = dynamic;
    model.packaged = packaged;
    model.path = path;
    model.model_keys = model_keys;
    if (overrides) ApplyOverrides(*overrides, model);
    models_[type].push_back(model);
    Log().debug("ModelDiscovery: Added {} model: {} (v{}, {}, outbound:{})", GetShortName(type),
                model.file_name, model.version.text, GetEnumName(model.provider), model.outbound);
  }
  return true;
}

void ModelDiscovery::SortModelsByVersion() {
  for (auto& [type, models] : models_) {
    std::ranges::sort(models, [](const ModelParams& a, const ModelParams& b) {
      return std::tie(a.version, a.provider) > std::tie(b.version, b.provider);
    });
  }
}

void ModelDiscovery::LogModelsSummary() const {
  for (const ModelType type : kCatalogued) {
    if (List(type).empty()) continue;
    Log().info("ModelDiscovery: {} Models (sorted by version):", GetShortName(type));
    for (const ModelParams& model : List(type))
      Log().info("  - {} (v{})", model.file_name, model.version.text);
  }
  const auto count = [this](ModelType type) { return List(type).size(); };
  Log().info(
      "ModelDiscovery::FetchModels: Successfully found {} AT models, {} NC models, {} SE models, {} STT "
      "models, {} PII models, {} EOC models",
      count(ModelType::AccentTranslation), count(ModelType::NoiseCancellation),
      count(ModelType::SpeechEnhancement), count(ModelType::STT), count(ModelType::PII),
      count(ModelType::EOC));
}

// ---- What there is ---------------------------------------------------------------------------------------

const ModelDiscovery::Models& ModelDiscovery::List(ModelType type) const {
  static const Models none;
  const auto found = models_.find(type);
  return found == models_.end() ? none : found->second;
}

std::vector<ModelParams> ModelDiscovery::GetAvailableModels(ModelType type) const {
  return List(type);
}

std::size_t ModelDiscovery::GetModelCount() const {
  std::size_t count = 0;
  for (const auto& [type, models] : models_) count += models.size();
  return count;
}

std::optional<ModelParams> ModelDiscovery::FindModelByFile(const std::string& file_name) const {
  for (const auto& [type, models] : models_) {
    const auto found = std::ranges::find(models, file_name, &ModelParams::file_name);
    if (found != models.end()) return *found;
  }
  return std::nullopt;
}

// ---- What to use -----------------------------------------------------------------------------------------

std::optional<ModelParams> ModelDiscovery::GetBestModel(ModelType type, DeviceType side,
                                                        ModelAccent accent_in, ModelAccent accent_out) const {
  const Models& models = List(type);
  for (const ModelParams& model : models) {
    if (!Fits(model, side, accent_in, accent_out)) continue;
    if (FileExists(model)) {
      Log().debug("ModelDiscovery::GetBestModel: Returning {} model: {} (v{}, {}, outbound:{})",
                  GetShortName(type), model.file_name, model.version.text, GetEnumName(model.provider),
                  model.outbound);
      return model;
    }
    if (type == ModelType::AccentTranslation && !IsMic(side))
      continue;  // its outbound entry tells of the file
    Log().warn("ModelDiscovery::GetBestModel: {} model file not found on disk, skipping: {}",
               GetShortName(type), model.file_name);
  }
  if (IsCatalogued(type) && !IsVoiceProduct(type)) return std::nullopt;
  return Fallback(models, type, accent_in, accent_out);
}

ModelParams ModelDiscovery::GetModelParams(ModelType type, DeviceType side, ModelAccent accent_in,
                                           ModelAccent accent_out) const {
  return GetBestModel(type, side, accent_in, accent_out).value_or(ModelParams());
}

std::optional<std::string> ModelDiscovery::ResolveEffectiveKey(ModelType type, const ModelParams& model,
                                                               VoiceType voice,
                                                               const std::string& preferred_key) const {
  if (HasKey(model, preferred_key)) return preferred_key;
  return type == ModelType::SpeechEnhancement ? OlderEnhancementKey(model, preferred_key)
                                              : OlderVoiceKey(model, voice, preferred_key);
}

bool ModelDiscovery::IsDeviceAwareModelType(ModelType type) {
  return type == ModelType::AccentTranslation || type == ModelType::SpeechEnhancement;
}

// ---- The selection ---------------------------------------------------------------------------------------

void ModelDiscovery::PrepareSelectedModels() {
  selected_models_.clear();
  for (const ModelType type : kCatalogued) {
    for (const DeviceType side : kBothDirections) {
      if (!IsMic(side) && !IsVoiceProduct(type)) continue;
      selected_models_[{type, side}] = GetBestModel(type, side, ModelAccent::BASE, ModelAccent::US);
    }
  }
}

std::optional<ModelParams> ModelDiscovery::GetSelectedModel(ModelType type, DeviceType side,
                                                            bool selection_applies) const {
  if (type == ModelType::AccentTranslation && !selection_applies) {
    const Models& models = List(type);
    const auto enrolled = std::ranges::find(models, false, &ModelParams::dynamic);
    if (enrolled != models.end()) return *enrolled;
  }
  const auto selected = selected_models_.find({type, side});
  return selected == selected_models_.end() ? std::nullopt : selected->second;
}

std::string ModelDiscovery::GetSelectedModelFile(ModelType type, DeviceType side) const {
  const std::optional<ModelParams> selected = GetSelectedModel(type, side);
  return selected ? selected->file_name : "";
}

bool ModelDiscovery::RemoveSelectedModel(ModelType type, DeviceType side) {
  return selected_models_.erase({type, side}) > 0;
}

PackagedModels ModelDiscovery::GetPackagedModels() const {
  PackagedModels files;
  for (const DeviceType side : kBothDirections) {  // inbound models come last, and so win a shared place
    for (const ModelType type : kCatalogued) {
      const auto selected = GetSelectedModel(type, side);
      if (selected) files.SetModelFileName(type, side, selected->file_name);
    }
  }
  return files;
}

}  // namespace talvo
