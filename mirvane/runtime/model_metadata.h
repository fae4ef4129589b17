// What a model file says about itself in its JSON document "metadata".
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include <nlohmann/json_fwd.hpp>

#include "mirvane/mirvane.h"
#include "runtime/h5_id.h"

namespace talvo::nn {

// Named as in the document. The library itself uses the provider and the number of threads, and those only
// when there is a version.
struct ModelMetadata {
  std::string Version;
  std::string Algorithm;
  std::string MinRequiredEngineVersion;
  std::string DefaultProvider;
  int DefaultNumThreads = 1;
  int InputSampleRate = 8000;
  int OutputSampleRate = 8000;
  int BufferSizeReqMultipleMilliSeconds = 20;
  int BufferSizeMilliSeconds = 100;
  int TotalLookAheadMilliSeconds = 200;
};

// Absent members, and null for the whole document, give the defaults; a member of another type throws.
void from_json(const nlohmann::json& document, ModelMetadata& metadata);

// GetFileMetadata for whoever goes on reading: leaves the file open. Opening it again would take longer than
// all the rest.
Result<std::string> OpenWithMetadata(const std::string& path, std::unique_ptr<H5Id<&H5Fclose>>& file);

// The provider of that name in any case; CPU for every other text.
ExecutionProvider parse_provider(std::string_view name);
std::string_view to_string(ExecutionProvider provider);

}  // namespace talvo::nn
