// Buffers a stage's samples, and names its files.
#include "audio/dump/audio_dumper.h"

#include <cstdint>
#include <utility>

#include "common/files.h"
#include "common/log.h"

namespace talvo {
namespace {

// Gathers a stage's samples in memory and writes them out when the next block would exceed thirty
// seconds, or at the stop. The tag tells whether a recording runs and names its directory and
// file. The file is opened by the first flush that has samples, and a flush that can't open it
// leaves the attempt to the next.
constexpr std::size_t kBufferedSeconds = 30;

std::size_t FlushThreshold(const AudioDumpParams& params) {
  // With 0 there is no flush by size, and the sound waits for Stop. The test also keeps a negative
  // value out of the unsigned product.
  if (params.sample_rate < 1 || params.channels < 1) return 0;
  // 48000 Hz in stereo gives 30 * 48000 * 2 = 2880000 samples.
  return kBufferedSeconds * params.sample_rate * params.channels;
}

}  // namespace

AudioDumper::AudioDumper(AudioDumpParams params, std::string directory)
    : params_(std::move(params)),
      directory_(std::move(directory)),
      flush_threshold_(FlushThreshold(params_)) {}

void AudioDumper::Start(const std::string& tag) {
  Stop();
  tag_ = tag;
  buffer_.reserve(flush_threshold_);
}

void AudioDumper::WriteSamples(std::span<const float> samples) {
  if (tag_.empty()) return;
  // Flushing before the insert keeps the buffer within its reserved size, unless a single block is
  // larger than that.
  if (flush_threshold_ > 0 && buffer_.size() + samples.size() > flush_threshold_) FlushToFile();
  buffer_.insert(buffer_.end(), samples.begin(), samples.end());
}

void AudioDumper::Stop() {
  // Must come first, since a file that is opened only now takes its name from the tag.
  FlushToFile();
  file_.reset();
  tag_.clear();
}

void AudioDumper::FlushToFile() {
  if (buffer_.empty()) return;
  if ((file_ || OpenFile()) && !file_->WriteFrames(buffer_))
    Log().error("AudioDumper::FlushToFile: WriteFrames failed");
  // Cleared after a failure too, or the buffer would keep growing.
  buffer_.clear();
}

bool AudioDumper::OpenFile() {
  std::string name;
  try {
    name = GetStageFilename();
    file_.emplace(name, static_cast<std::uint32_t>(params_.sample_rate),
                  static_cast<std::uint16_t>(params_.channels), WavHandler::SampleFormat::Float32);
  } catch (const std::exception& error) {
    Log().error("AudioDumper::FlushToFile: failed to open {}: {}", name, error.what());
  }
  return file_.has_value();
}

// Also makes the file's directory.
std::string AudioDumper::GetStageFilename() const {
  const std::string directory = fs::join(directory_, tag_);
  fs::safe_create_dir(directory);
  return fmt::format("{}/{}_{}_{}Hz_{}ch_{}.wav", directory, params_.stage,
                     params_.incoming ? "incoming" : "outgoing", params_.sample_rate, params_.channels, tag_);
}

}  // namespace talvo
