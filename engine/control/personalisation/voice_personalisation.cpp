// The log gets the number of samples, and nothing of the voice.
#include "control/personalisation/voice_personalisation.h"

#include <algorithm>
#include <exception>
#include <functional>
#include <optional>
#include <string_view>
#include <system_error>
#include <utility>

#include "common/files.h"
#include "common/log.h"
#include "directory/directory.h"

namespace talvo {
namespace {

// One to three numbers, with a dot between each two.
bool IsVersion(std::string_view text) {
  return text.find_first_not_of("0123456789.") == std::string_view::npos && !text.starts_with('.') &&
         !text.ends_with('.') && text.find("..") == std::string_view::npos &&
         std::ranges::count(text, '.') < 3;
}

// Of a name like "wav2identity1.5.hdf5", in which any character may stand for the last dot. None for others.
std::optional<std::string> VersionOf(std::string_view name) {
  constexpr std::string_view kStart = "wav2identity", kEnd = "hdf5";
  // The fixed parts take 12 + 1 + 4 = 17 characters. "wav2identity1.5.hdf5" has 20, which leaves 3
  // from position 12 on: "1.5". "wav2identity.hdf5" has just 17 and is refused, and the length
  // test also keeps the subtraction below from wrapping around.
  constexpr std::size_t kAround = kStart.size() + 1 + kEnd.size();
  if (name.size() <= kAround || !name.starts_with(kStart) || !name.ends_with(kEnd)) return std::nullopt;
  const std::string_view version = name.substr(kStart.size(), name.size() - kAround);
  return IsVersion(version) ? std::optional(std::string(version)) : std::nullopt;
}

void FoldToMono(std::vector<float>& samples) {
  Log().info("VoicePersonalisation::GetSpeakerEmbedding: Converting stereo to mono");
  const std::size_t frames = samples.size() / 2;
  // Folding in place works because frame i is read from 2i and 2i + 1, which are never before i,
  // so no sample is overwritten before it is read. An odd last sample has no partner and is
  // dropped: seven samples give three.
  for (std::size_t i = 0; i < frames; ++i) samples[i] = (samples[2 * i] + samples[2 * i + 1]) * 0.5F;
  samples.resize(frames);
}

}  // namespace

VoicePersonalisation::VoicePersonalisation(std::string models_dir) : models_dir_(std::move(models_dir)) {
  // The separator has to be there before anything uses the directory, since LoadModel joins it and
  // the file's name by plain concatenation.
  fs::append_separator(models_dir_);
  GatherModels();
}

void VoicePersonalisation::GatherModels() {
  // The warning ends nothing. The constructor still succeeds, and a directory without models shows
  // later, when GetSpeakerEmbedding answers "No Valid Models".
  if (!fs::is_directory(models_dir_))
    Log().warn("Models directory does not exist or is not a directory: {}", models_dir_);
  std::error_code error;
  for (const std::filesystem::path& file : platform::FilesIn(fs::to_path(models_dir_), error)) {
    const std::string name = fs::path_to_string(file.filename());
    const std::optional<std::string> version = VersionOf(name);
    if (!version) continue;
    Log().debug("Found model: {} with version: {}", name, *version);
    models_.push_back({name, Version(*version)});
  }
  // The error is looked at after the loop, so files that were returned along with it still count
  // as models.
  if (error)
    Log().error("Error while searching for models in directory {}: {}", models_dir_, error.message());
  // GetModel takes the front, so the order must be descending. Versions are compared as Version
  // objects, not as text. The sort isn't stable: of two names with the same version, either may
  // come first.
  std::ranges::sort(models_, std::greater(), &PersonalisationModelInfo::version);
  if (models_.empty()) Log().info("No valid wav2identity models found in directory: {}", models_dir_);
}

PersonalisationModelInfo VoicePersonalisation::GetModel() const {
  return models_.empty() ? PersonalisationModelInfo() : models_.front();
}

nn::SpeakerEmbeddingInfo VoicePersonalisation::GetSpeakerEmbedding(std::vector<float>& samples, int channels,
                                                                   std::string& message) try {
  // The recording is tested before the models, so an empty one gets "No Audio Samples" even where
  // there are no models.
  if (samples.empty()) {
    Log().error("GetSpeakerEmbedding: Audio samples are empty");
    message = "No Audio Samples";
    return NoSpeakerEmbedding();
  }
  if (models_.empty()) {
    Log().error("No valid wav2identity models found in directory: {}", models_dir_);
    message = "No Valid Models";
    return NoSpeakerEmbedding();
  }
  // Loading comes before folding. If it throws, the caller's samples are still as they were given.
  if (!extractor_) LoadModel();
  // Any other number of channels leaves the samples as they are, to be taken as a single channel.
  if (channels == 2) FoldToMono(samples);
  Log().info("VoicePersonalisation::GetSpeakerEmbedding audio_samples size: {}", samples.size());
  const nn::Result<nn::SpeakerEmbeddingInfo> result = extractor_->ExtractSpeakerEmbeddingInfo(samples);
  // A failed extraction and an embedding marked invalid end alike, with "Validation Failed". Only
  // exceptions reach the handler below.
  nn::SpeakerEmbeddingInfo voice = result.ok() ? result.value() : NoSpeakerEmbedding();
  message = voice.valid ? "Success" : "Validation Failed";
  return voice;
} catch (const std::exception& error) {
  Log().error("{}: Failed to get speaker embedding exception: '{}'", "GetSpeakerEmbedding", error.what());
  message = "Embedding Extraction Failed";
  return NoSpeakerEmbedding();
}

// A model that doesn't load isn't tried again: its extractor stays, and refuses every recording.
void VoicePersonalisation::LoadModel() {
  // Needs at least one model, which GetSpeakerEmbedding has checked; without any, the path would
  // be empty.
  const PersonalisationModelInfo model = GetModel();
  Log().info("Using model: {} (v{})", model.path, model.version.text);
  extractor_.reset(nn::MirvaneSpeakerEmbeddingExtractor_Create());
  const nn::Result<void> loaded = extractor_->LoadUnifiedModel(models_dir_ + model.path, "");
  // Turns the error into an exception, so that the handler in GetSpeakerEmbedding gives the
  // answer.
  if (!loaded.ok()) throw nn::Exception(loaded.error());
}

}  // namespace talvo
