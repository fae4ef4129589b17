// Which samples end up in which files.
#include "audio/dump/audio_dump_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ctime>
#include <map>
#include <numeric>
#include <thread>

#include "audio/dump/audio_dumper.h"
#include "support/engine_log.h"
#include "support/temporary_directory.h"
#include "support/thread_cost.h"

namespace talvo {
namespace {

namespace files = std::filesystem;
using Samples = std::vector<float>;
using ::testing::_;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::SizeIs;

// Hands samples to the process's one dump manager, or to a single dumper, and compares the WAV
// files that result with what was handed in. The manager outlives each test, so the fixture
// enables it with a fresh directory and shuts it down again. Files are read back into a map sorted
// by path, which lets the tests expect recordings in the order of their tags.
class Dumps : public testing::Test {
 protected:
  Dumps() { dumps_.Initialize(directory_.path(), true); }
  ~Dumps() override { dumps_.Shutdown(); }

  void Dump(const Samples& samples) { dumps_.ProcessAudio("mic", samples, 16000, 1, false); }

  // By their paths below the directory, and so from the oldest recording on.
  std::map<std::string, Samples> Files() const {
    std::map<std::string, Samples> found;
    for (const auto& entry : files::recursive_directory_iterator(directory_.path())) {
      if (entry.is_regular_file())
        found[entry.path().lexically_relative(directory_.path())] =
            WavHandler::ReadWavFile(entry.path()).float_samples;
    }
    return found;
  }

  const support::TemporaryDirectory directory_;
  AudioDumpManager& dumps_ = AudioDumpManager::GetInstance();
};

TEST_F(Dumps, EachStageGetsAFileWithAllItsBlocksInOrder) {
  Samples ramp(200 * 320);  // many more blocks than the pool has buffers
  std::iota(ramp.begin(), ramp.end(), 0.0F);
  dumps_.StartAll();
  {
    // The thread is joined at the end of this scope, so both stages have posted all their sound
    // before StopAll.
    const std::jthread speaker([&] { dumps_.ProcessAudio("spk", ramp, 48000, 2, true); });
    // Only the first of the 200 blocks says 16000. The others say 8000, and the file name expected
    // below shows that the first one counts.
    for (std::size_t i = 0; i < ramp.size(); i += 320)
      dumps_.ProcessAudio("mic", std::span(ramp).subspan(i, 320), i == 0 ? 16000 : 8000, 1, false);
  }
  dumps_.StopAll();
  const std::string tag = files::directory_iterator(directory_.path())->path().filename();
  EXPECT_NEAR(std::stod(tag), std::time(nullptr), 120);
  EXPECT_THAT(Files(), ElementsAre(Pair(tag + "/mic_outgoing_16000Hz_1ch_" + tag + ".wav", ramp),
                                   Pair(tag + "/spk_incoming_48000Hz_2ch_" + tag + ".wav", ramp)));
}

TEST_F(Dumps, BetweenRecordingsSoundCostsNothingAndIsNotKept) {
  const Samples block(320);
  const support::ThreadCost cost;
  // The name is too long for a string's inline storage in the common libraries, so copying it
  // would show up as an allocation.
  dumps_.ProcessAudio("a stage with a long name", block, 16000, 1, false);
  EXPECT_EQ(cost.Allocations(), 0);
  dumps_.StartAll();
  dumps_.StopAll();
  Dump(block);
  // From here on the manager is back at the backend that does nothing, so this start has no
  // effect.
  dumps_.Shutdown();
  dumps_.StartAll();
  Dump(block);
  dumps_.StopAll();
  EXPECT_THAT(Files(), IsEmpty());
}

TEST_F(Dumps, AManagerThatIsNotEnabledRecordsNothingThoughItWasBefore) {
  dumps_.Shutdown();
  dumps_.Initialize(directory_.path(), false);
  dumps_.StartAll();
  Dump({1});
  dumps_.StopAll();
  EXPECT_THAT(Files(), IsEmpty());
}

TEST_F(Dumps, NoRecordingOverwritesOrCutsOffAnother) {
  dumps_.StartAll();
  Dump({1});
  dumps_.StartAll();
  Dump({2});
  // Ends the second recording without a StopAll. The next backend knows nothing of the earlier
  // tags and has to find them taken on disk.
  dumps_.Shutdown();
  dumps_.Initialize(directory_.path(), true);
  dumps_.StartAll();
  Dump({3});
  dumps_.StopAll();
  EXPECT_THAT(Files(), ElementsAre(Pair(_, Samples{1}), Pair(_, Samples{2}), Pair(_, Samples{3})));
}

TEST_F(Dumps, ABlockThatComesAfterTheStopLeavesTheFileAlone) {
  {
    AudioDumper dumper({"mic", 16000, 1}, directory_.path());
    dumper.Start("1");
    // Far below the threshold of 30 * 16000 = 480000 samples, so it is Stop that writes them.
    dumper.WriteSamples(Samples(16000));
    dumper.Stop();
    dumper.WriteSamples(Samples(320));
  }
  EXPECT_THAT(Files(), ElementsAre(Pair(_, SizeIs(16000))));
}

TEST_F(Dumps, AFlushThatFailsLosesHalfAMinuteAndTheNextTriesAgain) {
  const support::EngineLog log;
  // A directory with the very name of the file makes opening it fail.
  const files::path in_the_way = directory_.path() / "1/mic_outgoing_100Hz_1ch_1.wav";
  files::create_directories(in_the_way);
  AudioDumper dumper({"mic", 100, 1}, directory_.path());
  dumper.Start("1");
  // At 100 Hz mono the threshold is 3000 samples. This block fills the buffer exactly, and nothing
  // is flushed yet.
  dumper.WriteSamples(Samples(3000, 1));
  EXPECT_EQ(log.Text(), "");
  // 3000 + 3000 is over the threshold, so the ones are flushed, fail to reach a file and are
  // dropped. The twos then take their place.
  dumper.WriteSamples(Samples(3000, 2));
  EXPECT_THAT(log.Text(), HasSubstr("AudioDumper::FlushToFile: failed to open"));
  files::remove(in_the_way);
  // 3000 + 10 is over it again. The twos now reach a file, and Stop adds the last ten: 3010 in
  // all.
  dumper.WriteSamples(Samples(10, 2));
  dumper.Stop();
  EXPECT_THAT(Files(), ElementsAre(Pair(_, Samples(3010, 2))));
}

}  // namespace
}  // namespace talvo
