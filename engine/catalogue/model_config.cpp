// Reading overrides. The document comes from people: a wrong type in one entry is told, not guessed around.
#include "catalogue/model_config.h"

#include <exception>
#include <fstream>
#include <nlohmann/json.hpp>

#include "common/files.h"
#include "common/log.h"

namespace talvo {
namespace {

// A member that may also be null, which leaves the value as it is.
template <typename T>
void ReadNullable(const nlohmann::json& entry, const char* name, T& value) {
  if (entry.contains(name) && !entry[name].is_null()) entry[name].get_to(value);
}

// Asked for an int, the JSON library would take true and false as well.
void ReadNullable(const nlohmann::json& entry, const char* name, std::int32_t& value) {
  std::int64_t number = value;
  ReadNullable(entry, name, number);
  value = static_cast<std::int32_t>(number);
}

ModelConfigOverrides ReadEntry(const nlohmann::json& entry) {
  ModelConfigOverrides overrides;
  if (!entry.is_object()) return overrides;
  if (entry.contains("model_type"))
    overrides.model_type = ParseProductType(entry["model_type"].get<std::string>());
  ReadNullable(entry, "masculine", overrides.masculine);
  ReadNullable(entry, "feminine", overrides.feminine);
  ReadNullable(entry, "num_threads", overrides.num_threads);
  ReadNullable(entry, "speaker_id", overrides.speaker_id);
  if (entry.contains("provider"))
    overrides.provider = ParseEnumName(entry["provider"].get<std::string>(), Provider::OV);
  return overrides;
}

}  // namespace

void ModelConfigTable::LoadModelConfigs(const std::string& path) {
  std::ifstream file;
  if (!fs::safe_open_file_read(path, file)) {
    Log().debug("LoadModelConfigs: Could not open model config file: {}", path);
    return;
  }
  std::size_t count = 0;
  try {
    count = ParseModelConfigs(nlohmann::json::parse(file));
  } catch (const std::exception& error) {
    Log().error("LoadModelConfigs: Error parsing model config JSON: {}", error.what());
  }
  Log().info("LoadModelConfigs: Successfully loaded {} model configuration overrides", count);
}

void ModelConfigTable::ApplyModelConfigOverrides(const std::string& text) try {
  const std::size_t count = ParseModelConfigs(nlohmann::json::parse(text));
  Log().info("ApplyModelConfigOverrides: Applied override; now holding {} model configuration overrides",
             count);
} catch (const std::exception& error) {
  Log().error("ApplyModelConfigOverrides: Error parsing model config JSON: {}", error.what());
}

std::optional<ModelConfigOverrides> ModelConfigTable::GetModelConfigOverrides(ModelType type) const {
  const std::lock_guard lock(mutex_);
  const auto found = overrides_.find(type);
  if (found == overrides_.end()) return std::nullopt;
  return found->second;
}

std::size_t ModelConfigTable::ParseModelConfigs(const nlohmann::json& document) {
  const std::lock_guard lock(mutex_);
  overrides_.clear();
  if (!document.is_object() || !document.contains("model_configs") || !document["model_configs"].is_array()) {
    Log().warn("ParseModelConfigs: Invalid JSON structure - missing or invalid 'model_configs' array");
    return 0;
  }
  for (const nlohmann::json& entry : document["model_configs"]) {
    const ModelConfigOverrides overrides = ReadEntry(entry);
    overrides_[overrides.model_type] = overrides;
    Log().debug("ParseModelConfigs: Loaded config overrides for model type: {}",
                GetEnumName(overrides.model_type));
  }
  return overrides_.size();
}

}  // namespace talvo
