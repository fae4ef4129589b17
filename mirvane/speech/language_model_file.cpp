// See language_model_file.h.
#include "speech/language_model_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <stdexcept>

#include <fmt/format.h>

namespace talvo::nn {
namespace {

constexpr std::size_t kLongestKey = 64;

// The key comes from outside and must not lead to another directory.
std::string FileNamePart(std::string key) {
  key.resize(std::min(key.size(), kLongestKey));
  const auto is_safe = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
  };
  std::ranges::replace_if(key, std::not_fn(is_safe), '_');
  return key;
}

}  // namespace

LanguageModelFile::LanguageModelFile(const std::string& model_key, const std::string& content) {
  const std::chrono::nanoseconds now = std::chrono::steady_clock::now().time_since_epoch();
  path_ = std::filesystem::temp_directory_path() /
          fmt::format("talvo_lm_{}_{}.bin", FileNamePart(model_key), now.count());
  // The directory is open to all: a file or link that is already there is somebody else's.
  const int descriptor = open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
  std::FILE* const file = descriptor < 0 ? nullptr : fdopen(descriptor, "w");
  if (!file) throw std::runtime_error("STT: failed to create temp LM file: " + path_);
  const bool written = std::fwrite(content.data(), 1, content.size(), file) == content.size();
  if (std::fclose(file) != 0 || !written) {
    unlink(path_.c_str());
    throw std::runtime_error("STT: failed to write LM data to: " + path_);
  }
}

LanguageModelFile::~LanguageModelFile() {
  unlink(path_.c_str());
}

}  // namespace talvo::nn
