// The inference library opens model files; the JSON in them is read here.
#include "catalogue/model_files.h"

#include <exception>
#include <nlohmann/json.hpp>
#include <set>

#include "common/log.h"
#include "directory/directory.h"
#include "mirvane/mirvane.h"

namespace talvo {
namespace {

using nlohmann::json;

struct Declarations {
  std::set<std::string> model_keys;
  json enrolment_required = true;  // a single value, of whatever type the file has
};

// Picks the values up while the parser passes them, and lets it keep none. Every SDK reads these files at its
// start, and a whole document would end the process if memory ran out while it is destroyed.
Declarations ReadDeclarations(const std::string& metadata) {
  using Event = json::parse_event_t;
  Declarations declared;
  if (metadata.empty()) return declared;
  std::string member;  // of the outermost object
  const json nothing = json::parse(metadata, [&](int depth, Event event, const json& parsed) {
    if (event == Event::key && depth == 1) member = parsed.get<std::string>();
    if (event == Event::key && depth == 2 && member == "models")
      declared.model_keys.insert(parsed.get<std::string>());
    if (event == Event::value && depth == 1 && member == "IsSpeakerEnrollmentRequired")
      declared.enrolment_required = parsed;
    return event == Event::object_start && depth == 0;  // or its members' values would not be told
  });
  return declared;
}

}  // namespace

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

std::vector<std::string> GetModelKeys(const std::string& path) try {
  const std::set<std::string> keys = ReadDeclarations(ReadFileMetadata(path)).model_keys;
  return {keys.begin(), keys.end()};
} catch (const std::exception& error) {
  Log().warn("ModelDiscovery::GetModelKeys: failed to read metadata for '{}': {}", path, error.what());
  return {};
}

bool IsDynamicModel(const std::string& path) try {
  return !ReadDeclarations(ReadFileMetadata(path)).enrolment_required.get<bool>();
} catch (const std::exception& error) {
  Log().warn("ModelDiscovery::IsDynamicModel: failed to read metadata for '{}': {}", path, error.what());
  return false;
}

}  // namespace talvo
