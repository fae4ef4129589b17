// See model_metadata.h.
#include "runtime/model_metadata.h"

#include <algorithm>
#include <array>

#include <nlohmann/json.hpp>

#include "runtime/boundary.h"
#include "runtime/h5_utils.h"
#include "runtime/json.h"

namespace talvo::nn {
namespace {

constexpr std::array<std::string_view, 5> kProviderNames = {"CPU", "CUDA", "DIRECTML", "OPENVINO",
                                                            "TENSORRT"};

bool EqualsIgnoringCase(std::string_view text, std::string_view upper) {
  return std::ranges::equal(text, upper,
                            [](char a, char b) { return (a >= 'a' && a <= 'z' ? a - 32 : a) == b; });
}

}  // namespace

void from_json(const nlohmann::json& document, ModelMetadata& metadata) {
  const ModelMetadata defaults;
  const auto read = [&](const char* name, auto ModelMetadata::*field) {
    metadata.*field = document.is_null() ? defaults.*field : document.value(name, defaults.*field);
  };
  read("Version", &ModelMetadata::Version);
  read("Algorithm", &ModelMetadata::Algorithm);
  read("MinRequiredEngineVersion", &ModelMetadata::MinRequiredEngineVersion);
  read("DefaultProvider", &ModelMetadata::DefaultProvider);
  read("DefaultNumThreads", &ModelMetadata::DefaultNumThreads);
  read("InputSampleRate", &ModelMetadata::InputSampleRate);
  read("OutputSampleRate", &ModelMetadata::OutputSampleRate);
  read("BufferSizeReqMultipleMilliSeconds", &ModelMetadata::BufferSizeReqMultipleMilliSeconds);
  read("BufferSizeMilliSeconds", &ModelMetadata::BufferSizeMilliSeconds);
  read("TotalLookAheadMilliSeconds", &ModelMetadata::TotalLookAheadMilliSeconds);
}

ExecutionProvider parse_provider(std::string_view name) {
  for (std::size_t i = 0; i < kProviderNames.size(); ++i)
    if (EqualsIgnoringCase(name, kProviderNames[i])) return static_cast<ExecutionProvider>(i);
  return ExecutionProvider::CPU;
}

std::string_view to_string(ExecutionProvider provider) {
  const auto index = static_cast<std::size_t>(provider);
  return kProviderNames[index < kProviderNames.size() ? index : 0];
}

Result<std::string> OpenWithMetadata(const std::string& path, std::unique_ptr<H5Id<&H5Fclose>>& file) {
  return AtBoundary(
      "GetFileMetadata",
      [&]() -> Result<std::string> {
        file.reset(new H5Id<&H5Fclose>(openModelFile(path)));
        if (!has_parameter(file->id, "metadata")) return std::string();
        return loadCompressedString(file->id, "metadata", kLongestJson);
      },
      CodeInLog::kYes);
}

Result<std::string> GetFileMetadata(const std::string& path) {
  const QuietHdf5 quiet;
  std::unique_ptr<H5Id<&H5Fclose>> file;
  return OpenWithMetadata(path, file);
}

}  // namespace talvo::nn
