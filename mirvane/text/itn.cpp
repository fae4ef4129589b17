// See itn.h.
#include "text/itn.h"

#include <sys/stat.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <random>
#include <stdexcept>
#include <system_error>

#include "directory/directory.h"
#include "runtime/h5_utils.h"
#include "runtime/log.h"

namespace talvo::nn {
namespace {

// What Extract does about a dataset that the model file lacks.
enum class IfMissing { kFail, kSkip, kWriteEmpty };

// One file of the library's and where the model file has it.
struct File {
  const char* group;
  const char* dataset;
  const char* directory;
  IfMissing if_missing;
};

constexpr File kFiles[] = {
    {"config", MirvaneITN::kConfiguration, "", IfMissing::kFail},
    {"config", "tokenizer.ascii_proto", "", IfMissing::kFail},
    {"config", "verbalizer.ascii_proto", "", IfMissing::kFail},
    {"config", "postprocessor.ascii_proto", "", IfMissing::kSkip},
    {"config", "sentence_boundary_exceptions.txt", "", IfMissing::kWriteEmpty},
    {"fst", "tokenize_and_classify.far", "classify", IfMissing::kFail},
    {"fst", "verbalize.far", "verbalize", IfMissing::kFail},
    {"fst", "post_process.far", "verbalize", IfMissing::kSkip},
};

}  // namespace

// A new directory in the system's temporary directory, closed to other users and removed with the object.
class MirvaneITN::Directory {
 public:
  // mkdir fails if anything has the name already, so success means that the directory is new. A
  // name that is taken leads to another draw, any other error to an exception.
  Directory() {
    const std::filesystem::path parent = std::filesystem::temp_directory_path();
    std::random_device random;
    do {
      path_ = parent / ("itn_" + std::to_string(std::uniform_int_distribution<std::uint64_t>()(random)));
      if (mkdir(path_.c_str(), 0700) == 0) return;
    } while (errno == EEXIST);
    throw std::system_error(errno, std::generic_category(), path_);
  }

  ~Directory() {
    std::error_code error;
    // Asked anew, so the directory stays, with an error in the log, if the system's temporary
    // directory has changed since the constructor ran. The error_code forms keep exceptions out of
    // the destructor.
    const std::string parent = std::filesystem::temp_directory_path(error);
    if (error || !path_.string().starts_with(parent)) {
      LogError("ITN: refusing to remove suspicious path '{}'", path_.string());
      return;
    }
    error = platform::RemoveDirectory(path_);
    if (error) LogWarning("ITN: failed to clean up temp dir '{}': {}", path_.string(), error.message());
  }

  // A copy would remove the same directory a second time.
  Directory(const Directory&) = delete;
  Directory& operator=(const Directory&) = delete;

  void Extract(hid_t model) const {
    LogInfo("ITN: extracting HDF5 config to {}", path_.string());
    for (const File& file : kFiles) {
      const auto group = openGroup(model, file.group);
      const bool missing = !has_parameter(group.id, file.dataset);
      if (missing && file.if_missing == IfMissing::kSkip) continue;
      const bool empty = missing && file.if_missing == IfMissing::kWriteEmpty;
      const std::filesystem::path directory = path_ / file.directory;
      std::filesystem::create_directories(directory);
      // kFail needs no branch of its own: reading the missing dataset throws. An empty directory
      // in the table means the top of path_.
      utils::writeFile(directory / file.dataset, empty ? "" : readDatasetBytes(group.id, file.dataset));
    }
  }

  std::string path() const { return path_; }

 private:
  std::filesystem::path path_;
};

// Both are defined here because unique_ptr can destroy a Directory only where that class is
// complete.
MirvaneITN::MirvaneITN() = default;
MirvaneITN::~MirvaneITN() = default;

void MirvaneITN::LoadUnifiedModel(const std::string& path, const std::string& modelKey) {
  LogInfo("ITN: loading model from {}", path);
  const QuietHdf5 quiet;
  const auto file = openModelFile(path);
  const std::string group = "models/" + modelKey;
  if (!has_parameter(file.id, group.c_str())) {
    throw std::runtime_error("ITN: group '" + group + "' not found in " + path);
  }
  // Held locally until all has worked. If unpacking or loading throws, the new directory is
  // removed and directory_ still has the previous one.
  auto directory = std::make_unique<Directory>();
  // The temporary group stays open until the end of the statement, which covers the whole of
  // Extract.
  directory->Extract(openGroup(file.id, group).id);
  normalizer_.loadConfig(directory->path(), kConfiguration);
  // Comes last because it removes the previous directory, which the normalizer has to have left by
  // then.
  directory_ = std::move(directory);
}

void utils::writeFile(const std::string& path, const std::string& content) {
  std::ofstream file(path, std::ios::binary);
  file << content;
  // Small contents may sit in the buffer until the file is closed, so a full disk may show only
  // now. The check has to follow.
  file.close();
  if (!file) throw std::runtime_error("cannot write " + path);
}

}  // namespace talvo::nn
