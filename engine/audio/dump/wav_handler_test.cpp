// Real files, whole and damaged.
#include "audio/dump/wav_handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "support/engine_log.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

namespace files = std::filesystem;
using enum WavHandler::SampleFormat;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Writes real files, damages some of them and checks what comes back, along with the log and the
// file's permissions. Each test has its own directory and log, and the path is declared after the
// directory because it is built from it.
class Wav : public testing::Test {
 protected:
  const support::TemporaryDirectory directory_;
  const std::string path_ = directory_.path() / "sound.wav";
  const support::EngineLog log_;
};

TEST_F(Wav, ReadsBackWhatWasWrittenInEitherFormat) {
  // Five samples in two channels are two frames and a rest, so 9.0 isn't in the file. The -1.5
  // shows that floats aren't clipped.
  ASSERT_TRUE(WavHandler::WriteFloatFile(path_, std::vector{0.25F, -1.5F, 1e-7F, 0.0F, 9.0F}, 44100, 2));
  const WavHandler::WavData floats = WavHandler::ReadWavFile(path_);
  EXPECT_TRUE(floats.ok && floats.format == Float32 && floats.sample_rate == 44100 && floats.channels == 2);
  EXPECT_THAT(floats.float_samples, ElementsAre(0.25F, -1.5F, 1e-7F, 0.0F));

  ASSERT_TRUE(WavHandler::WritePcm16File(path_, std::vector<std::int16_t>{-32768, 1, 32767}, 8000, 1));
  const WavHandler::WavData pcm = WavHandler::ReadWavFile(path_);
  EXPECT_TRUE(pcm.ok && pcm.format == Pcm16 && pcm.float_samples.empty());
  EXPECT_THAT(pcm.pcm16_samples, ElementsAre(-32768, 1, 32767));
  EXPECT_EQ(log_.Text(), "");
  EXPECT_EQ(files::status(path_).permissions() & files::perms::others_all, files::perms::none);
}

TEST_F(Wav, RefusesWhatItCannotWrite) {
  const std::vector<float> samples(4);
  EXPECT_FALSE(WavHandler::WriteFloatFile(path_, samples, 8000, 0));
  // Four samples don't fill one frame of five channels.
  EXPECT_FALSE(WavHandler::WriteFloatFile(path_, samples, 8000, 5));
  // A directory can't be opened for writing.
  EXPECT_FALSE(WavHandler::WriteFloatFile(directory_.path(), samples, 8000, 1));
  EXPECT_THROW(WavHandler(directory_.path(), 8000, 1, Float32), std::runtime_error);

  WavHandler file(path_, 8000, 1, Pcm16);
  EXPECT_FALSE(file.WriteFrames(samples));
  file.Close();
  EXPECT_FALSE(file.WriteFrames(std::vector<std::int16_t>(4)));
  // Neither write got through, so the file has a header and no samples.
  EXPECT_THAT(WavHandler::ReadWavFile(path_).pcm16_samples, IsEmpty());
}

TEST_F(Wav, GivesWhatAFileThatIsCutShortHolds) {
  WavHandler::WriteFloatFile(path_, std::vector<float>(2000, 0.5F), 16000, 2);
  // Of 2000 samples 1200 remain, which are 600 stereo frames, while the header still announces
  // 1000.
  files::resize_file(path_, files::file_size(path_) - 800 * sizeof(float));
  EXPECT_EQ(WavHandler::ReadWavFile(path_).float_samples, std::vector<float>(1200, 0.5F));
  EXPECT_THAT(log_.Text(), HasSubstr("short read 600 of 1000 frames"));
}

TEST_F(Wav, RefusesWhatIsNoSoundFileAndKeepsNoDescriptor) {
  // The listing has a descriptor of its own open while it counts, in both counts alike.
  const auto descriptors = [] { return std::ranges::distance(files::directory_iterator("/proc/self/fd")); };
  const auto before = descriptors();
  EXPECT_FALSE(WavHandler::ReadWavFile(path_).ok);
  std::ofstream(path_) << std::string(100, 'x');
  EXPECT_FALSE(WavHandler::ReadWavFile(path_).ok);
  // The file itself can be opened here and it is the library that refuses the rate of 0, so this
  // covers the descriptor it was handed.
  EXPECT_THROW(WavHandler(path_, 0, 1, Float32), std::runtime_error);
  EXPECT_EQ(descriptors(), before);
}

}  // namespace
}  // namespace talvo
