// What a deployment changes about the models of each product, without renaming their files: a document like
//
//   {"model_configs": [{"model_type": "AccentTranslation", "masculine": "at_deep", "provider": "ONNX"}]}
//
// in the file "model_config.json", or handed over while the SDK runs.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>

#include "common/enums.h"

namespace talvo {

// Every member of an entry may be left out, and then has the value below. Names are those in the document.
struct ModelConfigOverrides {
  ModelType model_type = ModelType::NoiseCancellation;  // as GetEnumName() writes it
  std::string masculine;                                // model key per voice; empty: the usual one
  std::string feminine;
  Provider provider = Provider::OV;  // "ONNX", or any other text
  std::int32_t num_threads = 1;
  std::int32_t speaker_id = -1;  // -1: none
};

// At most one entry per product, the last one of the document. Any thread may use the table.
//
// Nothing throws. What is wrong with a document is logged; the entries before the fault count.
class ModelConfigTable {
 public:
  // Without the file there are no overrides, and that is normal.
  void LoadModelConfigs(const std::string& path);
  // Replaces the whole table, unless the text isn't JSON.
  void ApplyModelConfigOverrides(const std::string& text);
  std::optional<ModelConfigOverrides> GetModelConfigOverrides(ModelType type) const;

 private:
  std::size_t ParseModelConfigs(const nlohmann::json& document);

  mutable std::mutex mutex_;
  std::map<ModelType, ModelConfigOverrides> overrides_;
};

}  // namespace talvo
