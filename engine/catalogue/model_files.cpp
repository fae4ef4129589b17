// The inference library opens model files; the JSON in them is read here.
#include "catalogue/model_files.h"

#include <exception>
#include <nlohmann/json.hpp>

#include "common/log.h"
#include "directory/directory.h"
#include "mirvane/mirvane.h"

namespace talvo {

std::vector<std::filesystem::path> ModelFilesIn(const std::filesystem::path& directory) {
  std::error_code error;
  std::vector<std::filesystem::path> files = platform::FilesIn(directory, error);
  if (error) throw std::filesystem::filesystem_error("can't list models", directory, error);
  std::erase_if(files, [](const std::filesystem::path& file) { return file.extension() != ".hdf5"; });
  return files;
}

std::string ReadFileMetadata(const std::string& path) {
  const nn::Result<std::string> metadata = nn::GetFileMetadata(path);
  if (!metadata.ok()) return {};
  return metadata.value().c_str();  // up to the NUL character behind the document
}

FileContents ReadFileContents(const std::string& path) {
  FileContents contents;
  const std::string metadata = ReadFileMetadata(path);
  if (metadata.empty()) return contents;
  try {
    const auto document = nlohmann::json::parse(metadata);
    if (!document.is_object()) return contents;
    if (const auto models = document.find("models"); models != document.end() && models->is_object()) {
      for (const auto& [key, model] : models->items()) contents.model_keys.push_back(key);
    }
    contents.dynamic = !document.value("IsSpeakerEnrollmentRequired", true);
  } catch (const std::exception& error) {
    Log().warn("ModelDiscovery::ReadFileContents: failed to read metadata for '{}': {}", path, error.what());
  }
  return contents;
}

}  // namespace talvo
