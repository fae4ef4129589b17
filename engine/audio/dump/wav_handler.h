// WAV files: written block by block or at once, and read at once. Samples are interleaved; what doesn't fill
// a frame at the end of a block is left out.
//
// A new file may hold speech, so it is as private as the log: other users outside its group can't read it.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace talvo {

class WavHandler {
 public:
  enum class SampleFormat { Float32 = 0, Pcm16 = 1 };

  struct WavData {
    SampleFormat format = SampleFormat::Pcm16;  // tells which of the two has the samples
    std::vector<float> float_samples;
    std::vector<std::int16_t> pcm16_samples;
    std::uint32_t sample_rate = 0;
    std::uint16_t channels = 0;
    bool ok = false;
  };

  // Replaces what is at the path. Throws std::runtime_error when it can't.
  WavHandler(const std::string& path, std::uint32_t sample_rate, std::uint16_t channels, SampleFormat format);
  ~WavHandler();

  // False when the file is closed or of the other format, or not all was written.
  bool WriteFrames(std::span<const float> samples);
  bool WriteFrames(std::span<const std::int16_t> samples);
  bool IsOpen() const { return impl_ != nullptr; }
  // Only this, or the destructor, writes the length into the file's header.
  void Close();

  // False without a whole frame, and with a line in the log when the file can't be made.
  static bool WriteFloatFile(const std::string& path, std::span<const float> samples,
                             std::uint32_t sample_rate, std::uint16_t channels);
  static bool WritePcm16File(const std::string& path, std::span<const std::int16_t> samples,
                             std::uint32_t sample_rate, std::uint16_t channels);
  // Every format but floats comes as 16-bit samples. A file that is cut short gives what it holds.
  static WavData ReadWavFile(const std::string& path);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace talvo
