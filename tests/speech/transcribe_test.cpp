// Speech to text, with all that can follow it.
#include <sys/stat.h>

#include <cmath>
#include <filesystem>
#include <memory>
#include <stdexcept>

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"
#include "support/temporary_directory.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// Runs small speech networks through decoding, text normalisation and punctuation, and watches the
// temporary files that this leaves. TMPDIR points to a directory of the test's own before a model
// is loaded, so its files can be counted there. A model has to be loaded before Transcribe(), and
// the normaliser and the punctuation add to what it returns.
class SpeechToText : public testing::Test {
 protected:
  SpeechToText() { setenv("TMPDIR", directory_.path().c_str(), 1); }
  ~SpeechToText() override { unsetenv("TMPDIR"); }

  ErrorCode LoadError(const char* key) {
    return stt_->LoadUnifiedModel(TestModel("speech.hdf5"), key).error();
  }
  void Load(const char* key) {
    ASSERT_TRUE(stt_->LoadUnifiedModel(TestModel("speech.hdf5"), key).ok()) << key;
  }
  // Two frames, each of them "a" with the probability 0.4 and otherwise silent.
  std::string Transcribe() { return stt_->Transcribe({std::log(0.4F), std::log(0.6F)}).value(); }
  std::vector<std::filesystem::path> TemporaryFiles() const {
    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::directory_iterator(directory_.path()))
      files.push_back(entry.path());
    return files;
  }

  const support::TemporaryDirectory directory_;
  // Declared after the directory and so destroyed before it, while its temporary files can still
  // be removed.
  std::unique_ptr<ISTT> stt_{MirvaneSTT_Create()};
};

TEST_F(SpeechToText, DecodesAndNormalises) {
  Load("en US|..");
  EXPECT_EQ(stt_->GetInputFrequency().value(), 16'000);
  // Beam search adds up the paths: "a" has 0.16 + 0.24 + 0.24 = 0.64, against 0.36 for silence.
  EXPECT_EQ(Transcribe(), "a");
  EXPECT_TRUE(stt_->SetActiveDecoder(DecoderType::greedy));
  // Greedy decoding takes the best of each frame, which is silence with 0.6 both times.
  EXPECT_EQ(Transcribe(), "");
  EXPECT_TRUE(stt_->SetActiveDecoder(DecoderType::beam_search));
  stt_->LoadITN(TestModel("speech.hdf5"), "itn");
  stt_->LoadITN(TestModel("absent.hdf5"), "");  // too late to matter
  EXPECT_EQ(Transcribe(), "1");
  EXPECT_EQ(TemporaryFiles().size(), 2);
  stt_.reset();
  EXPECT_THAT(TemporaryFiles(), testing::IsEmpty());
}

TEST_F(SpeechToText, Punctuates) {
  Load("bye");
  // Unlike LoadITN(), this doesn't throw for an absent file, and a later load still takes effect.
  stt_->LoadPnCModel(TestModel("absent.hdf5"), "pnc");
  const std::vector<float> bye{0, -9};
  EXPECT_EQ(stt_->Transcribe(bye).value(), "bye");
  stt_->LoadPnCModel(TestModel("stops.hdf5"), "pnc");
  EXPECT_EQ(stt_->Transcribe(bye).value(), "bye.");
  EXPECT_EQ(stt_->Transcribe({-9, 0}).value(), "");
}

TEST_F(SpeechToText, KeepsTheLanguageModelToItself) {
  // With a strict mask such as 077, a file asked for with 0666 would also end up as 0600 and the
  // test would prove nothing. The mask belongs to the whole process, so it is put back before the
  // first check can leave the test.
  const mode_t mask = umask(0);
  Load("en US|..");
  umask(mask);
  ASSERT_EQ(TemporaryFiles().size(), 1);
  const std::filesystem::path file = TemporaryFiles()[0];
  // The blank, the bar and both dots of the key each become an underscore; the fourth one after
  // "US" comes before the number.
  EXPECT_THAT(file.filename().string(), testing::MatchesRegex("talvo_lm_en_US____[0-9]+\\.bin"));
  EXPECT_EQ(std::filesystem::status(file).permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

TEST_F(SpeechToText, HasTheDecodersOfTheLastModel) {
  EXPECT_FALSE(stt_->SetActiveDecoder(DecoderType::greedy));
  Load("en US|..");
  Load("greedy");
  EXPECT_FALSE(stt_->SetActiveDecoder(DecoderType::beam_search));
  EXPECT_EQ(Transcribe(), "");
  // The second load has also removed the language model's file of the first.
  EXPECT_THAT(TemporaryFiles(), testing::IsEmpty());
  Load("odd_attributes");
  EXPECT_EQ(Transcribe(), "a");
  Load("silent");
  EXPECT_EQ(Transcribe(), "");
}

TEST_F(SpeechToText, TellsWhatItCantUse) {
  EXPECT_THROW(Transcribe(), std::logic_error);
  EXPECT_EQ(LoadError("no_beam"), ErrorCode::INTERNAL_ERROR);
  EXPECT_THROW(stt_->LoadITN(TestModel("speech.hdf5"), "greedy"), std::runtime_error);
  EXPECT_THROW(stt_->LoadITN(directory_.path(), ""), std::runtime_error);
}

}  // namespace
}  // namespace talvo::nn
