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

// A name's position is the value of its enumerator, since parse_provider and to_string cast
// between the two. Reordering one without the other would swap providers silently. The names must
// be in upper case for EqualsIgnoringCase.
constexpr std::array<std::string_view, 5> kProviderNames = {"CPU", "CUDA", "DIRECTML", "OPENVINO",
                                                            "TENSORRT"};

// Raises the letters of `text` alone, so `upper` must already be in upper case: "cuda" matches
// "CUDA", but not the other way round. Texts of different lengths are unequal.
bool EqualsIgnoringCase(std::string_view text, std::string_view upper) {
  return std::ranges::equal(text, upper,
                            [](char a, char b) { return (a >= 'a' && a <= 'z' ? a - 32 : a) == b; });
}

}  // namespace

void from_json(const nlohmann::json& document, ModelMetadata& metadata) {
  // ReadMember leaves a field alone when its member is missing, so without this reset the values
  // of an earlier document would survive.
  metadata = {};
  if (document.is_null()) return;
  ReadMember(document, "Version", metadata.Version);
  ReadMember(document, "Algorithm", metadata.Algorithm);
  ReadMember(document, "MinRequiredEngineVersion", metadata.MinRequiredEngineVersion);
  ReadMember(document, "DefaultProvider", metadata.DefaultProvider);
  ReadMember(document, "DefaultNumThreads", metadata.DefaultNumThreads);
  ReadMember(document, "InputSampleRate", metadata.InputSampleRate);
  ReadMember(document, "OutputSampleRate", metadata.OutputSampleRate);
  ReadMember(document, "BufferSizeReqMultipleMilliSeconds", metadata.BufferSizeReqMultipleMilliSeconds);
  ReadMember(document, "BufferSizeMilliSeconds", metadata.BufferSizeMilliSeconds);
  ReadMember(document, "TotalLookAheadMilliSeconds", metadata.TotalLookAheadMilliSeconds);
}

ExecutionProvider parse_provider(std::string_view name) {
  for (std::size_t i = 0; i < kProviderNames.size(); ++i)
    if (EqualsIgnoringCase(name, kProviderNames[i])) return static_cast<ExecutionProvider>(i);
  return ExecutionProvider::CPU;
}

std::string_view to_string(ExecutionProvider provider) {
  const auto index = static_cast<std::size_t>(provider);
  // A value outside the table, 5 or more, gives "CPU" instead of a read past the end.
  return kProviderNames[index < kProviderNames.size() ? index : 0];
}

Result<std::string> OpenWithMetadata(const std::string& path, std::unique_ptr<H5Id<&H5Fclose>>& file) {
  return AtBoundary(
      "GetFileMetadata",
      [&]() -> Result<std::string> {
        file.reset(new H5Id<&H5Fclose>(openModelFile(path)));
        // A file without metadata is no error: the result is an empty text, and the file stays
        // open for the caller.
        if (!has_parameter(file->id, "metadata")) return std::string();
        return loadCompressedString(file->id, "metadata", kLongestJson);
      },
      CodeInLog::kYes);
}

Result<std::string> GetFileMetadata(const std::string& path) {
  const QuietHdf5 quiet;
  // Declared after `quiet`, so the file is closed before `quiet` ends.
  std::unique_ptr<H5Id<&H5Fclose>> file;
  return OpenWithMetadata(path, file);
}

}  // namespace talvo::nn
