// libsndfile does the work. The files are opened here, to give them their mode and to keep them from the
// programs that a host starts.
#include "audio/dump/wav_handler.h"

#include <fcntl.h>
#include <sndfile.h>

#include <stdexcept>

#include "common/log.h"
#include "directory/directory.h"

namespace talvo {
namespace {

using SampleFormat = WavHandler::SampleFormat;

// Opens files by descriptor and leaves their encoding and headers to libsndfile. A writer is open
// as long as it has its Impl, and writing goes through the one libsndfile function that fits the
// file's format. The one-call writers use a temporary handler, whose end completes the header.
// Reading picks floats or 16-bit samples by the file's encoding, then compares the frames it got
// with those the header announces.
struct CloseSoundFile {
  void operator()(SNDFILE* file) const { sf_close(file); }
};
using SoundFile = std::unique_ptr<SNDFILE, CloseSoundFile>;

// Null when it fails. The library closes the descriptor, also then.
SoundFile Open(const std::string& path, int mode, SF_INFO& info) {
  // Writing empties an existing file, which keeps its permissions: the mode given to open counts
  // only for a file that it creates.
  const int flags = mode == SFM_WRITE ? O_WRONLY | O_CREAT | O_TRUNC : O_RDONLY;
  const int descriptor = open(path.c_str(), flags | O_CLOEXEC, platform::kPrivateFileMode);
  return SoundFile(descriptor < 0 ? nullptr : sf_open_fd(descriptor, mode, &info, SF_TRUE));
}

template <typename Sample>
bool WriteFile(const std::string& path, std::span<const Sample> samples, std::uint32_t sample_rate,
               std::uint16_t channels, SampleFormat format) {
  // Refused before anything is opened, so a file that is already at the path stays as it was.
  if (channels == 0) {
    Log().error("WavHandler: invalid channel count for {}", path);
    return false;
  }
  try {
    // Less than a frame would pass as a success in WriteFrames, with 0 frames asked for and 0
    // written, hence the second test. The file is made all the same.
    return WavHandler(path, sample_rate, channels, format).WriteFrames(samples) && samples.size() >= channels;
  } catch (const std::runtime_error&) {
    Log().error("WavHandler: failed to open {} for writing", path);
    return false;
  }
}

// What the header says. The library's own count is cut down to what the file has room for.
sf_count_t AnnouncedFrames(SNDFILE* file, const SF_INFO& info) {
  SF_CHUNK_INFO data{.id = "data", .id_size = 4};
  SF_CHUNK_ITERATOR* chunk = sf_get_chunk_iterator(file, &data);
  // Stereo floats at 16000 Hz run at 128000 bytes a second, which gives 8 bytes a frame.
  const int frame_bytes = sf_current_byterate(file) / info.samplerate;
  // Without a data chunk, its size or a whole number of bytes per frame, the library's count has
  // to do.
  if (!chunk || sf_get_chunk_size(chunk, &data) != SF_ERR_NO_ERROR || frame_bytes < 1) return info.frames;
  return data.datalen / frame_bytes;
}

// Returns how many frames there were.
template <typename Sample>
sf_count_t ReadAll(SNDFILE* file, const SF_INFO& info, sf_count_t (*read)(SNDFILE*, Sample*, sf_count_t),
                   std::vector<Sample>& samples) {
  // Room for all the frames the library counts. The second resize cuts off what the read didn't
  // fill.
  samples.resize(info.frames * info.channels);
  const sf_count_t frames = read(file, samples.data(), info.frames);
  samples.resize(frames * info.channels);
  return frames;
}

}  // namespace

struct WavHandler::Impl {
  template <typename Sample>
  bool Write(sf_count_t (*write)(SNDFILE*, const Sample*, sf_count_t),
             std::span<const Sample> samples) const {
    // The division drops an incomplete frame: 5 samples in 2 channels are written as 2 frames, and
    // the result is still true.
    const auto frames = static_cast<sf_count_t>(samples.size() / channels);
    return write(file.get(), samples.data(), frames) == frames;
  }

  SoundFile file;
  std::uint16_t channels;
  SampleFormat format;
};

WavHandler::WavHandler(const std::string& path, std::uint32_t sample_rate, std::uint16_t channels,
                       SampleFormat format) {
  SF_INFO info{
      .samplerate = static_cast<int>(sample_rate),
      .channels = channels,
      .format = SF_FORMAT_WAV | (format == SampleFormat::Float32 ? SF_FORMAT_FLOAT : SF_FORMAT_PCM_16)};
  SoundFile file = Open(path, SFM_WRITE, info);
  // The constructor ends here without an Impl, so a handler that exists has started out open.
  if (!file) throw std::runtime_error("WavHandler: failed to open file for writing: " + path);
  impl_ = std::make_unique<Impl>(Impl{std::move(file), channels, format});
}

// Defined where Impl is complete, which unique_ptr needs in order to delete it.
WavHandler::~WavHandler() = default;

bool WavHandler::WriteFrames(std::span<const float> samples) {
  // The format is compared because libsndfile would convert floats for a 16-bit file rather than
  // refuse them.
  return impl_ && impl_->format == SampleFormat::Float32 && impl_->Write(sf_writef_float, samples);
}

bool WavHandler::WriteFrames(std::span<const std::int16_t> samples) {
  return impl_ && impl_->format == SampleFormat::Pcm16 && impl_->Write(sf_writef_short, samples);
}

void WavHandler::Close() {
  // Destroying the Impl closes the sound file. A second call finds nothing to do.
  impl_.reset();
}

bool WavHandler::WriteFloatFile(const std::string& path, std::span<const float> samples,
                                std::uint32_t sample_rate, std::uint16_t channels) {
  return WriteFile(path, samples, sample_rate, channels, SampleFormat::Float32);
}

bool WavHandler::WritePcm16File(const std::string& path, std::span<const std::int16_t> samples,
                                std::uint32_t sample_rate, std::uint16_t channels) {
  return WriteFile(path, samples, sample_rate, channels, SampleFormat::Pcm16);
}

WavHandler::WavData WavHandler::ReadWavFile(const std::string& path) {
  // For reading, libsndfile wants the format to be zero and fills in the rest itself.
  SF_INFO info{};
  const SoundFile file = Open(path, SFM_READ, info);
  if (!file) {
    Log().error("WavHandler::ReadWavFile failed to open {}", path);
    return {};
  }
  // The mask leaves the sample encoding without the container type. Doubles are read as floats.
  const int encoding = info.format & SF_FORMAT_SUBMASK;
  const bool floats = encoding == SF_FORMAT_FLOAT || encoding == SF_FORMAT_DOUBLE;
  WavData data{.format = floats ? SampleFormat::Float32 : SampleFormat::Pcm16,
               .sample_rate = static_cast<std::uint32_t>(info.samplerate),
               .channels = static_cast<std::uint16_t>(info.channels),
               .ok = true};
  const sf_count_t frames = floats ? ReadAll(file.get(), info, sf_readf_float, data.float_samples)
                                   : ReadAll(file.get(), info, sf_readf_short, data.pcm16_samples);
  // A short file only earns a warning: ok stays true, and the samples that were read are returned.
  if (const sf_count_t announced = AnnouncedFrames(file.get(), info); frames < announced)
    Log().warn("WavHandler::ReadWavFile short read {} of {} frames in {}", frames, announced, path);
  return data;
}

}  // namespace talvo
