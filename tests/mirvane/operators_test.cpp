// The graphs that model files describe, heard through a voice converter.
#include <memory>

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

using test::TestModel;
using testing::ElementsAre;
using Block = std::vector<float>;

// A failed load is only an expectation, since an assertion that returns early can't stand in a
// function that returns a value. The converter comes back either way, so callers use it without a
// check for null, and a table of cases goes on to its next row.
std::unique_ptr<IVoiceConverter> LoadConverter(const std::string& file, const std::string& key) {
  std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  const Result<void> loaded = voice->LoadUnifiedModel(TestModel(file), key);
  EXPECT_TRUE(loaded.ok()) << file << " " << key;
  return voice;
}

// Each call makes a converter of its own, so no model loaded earlier can influence the answer. The
// error is read without asking whether the load failed, so this is meant for loads that must fail.
ErrorCode FailureToLoad(const std::string& file, const std::string& key) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  return voice->LoadUnifiedModel(TestModel(file), key).error();
}

// One row of the table below. The number of results is also the number of blocks that the
// converter is given, so a network that remembers something needs two or more of them to show it.
struct Case {
  const char *file, *key;
  std::vector<Block> results;  // of the block 1, 2, 3, given again and again
};

TEST(Operators, TurnBlocksIntoResults) {
  // Taking the input 1, 2, 3 away from a result shows what earlier blocks have left behind:
  // "growing_state" adds 0, 7 and 14, "constant_state" adds 0, 7 and 7, "exchanged_states" adds 0,
  // 7 and 0. Results may also be longer than the block: "rows" makes six values out of three.
  const Case cases[] = {
      {"structure.hdf5", "sequence", {{4, 6, 8}}},
      {"structure.hdf5", "sum", {{11, 22, 33}}},
      {"structure.hdf5", "product", {{10, 40, 90}}},
      {"structure.hdf5", "rows", {{1, 2, 3, -1, -2, -3}}},
      {"structure.hdf5", "columns", {{1, 2, 3, 1, 2, 3, -1, -2, -3, -1, -2, -3}}},
      {"networks.hdf5", "trimmed", {{0, 0, 0}, {0, 0, 4}, {3, 4, 5}}},
      {"networks.hdf5", "first_state", {{8, 9, 10}, {9, 10, 11}}},
      {"networks.hdf5", "first_state_of_another_size", {{1, 2, 3}, {2, 3, 4}}},
      {"networks.hdf5", "exchanged_states", {{1, 2, 3}, {8, 9, 10}, {1, 2, 3}}},
      {"networks.hdf5", "constant_state", {{1, 2, 3}, {8, 9, 10}, {8, 9, 10}}},
      {"networks.hdf5", "growing_state", {{1, 2, 3}, {8, 9, 10}, {15, 16, 17}}},
      {"networks.hdf5", "overflowing_state", {{8, 9, 10}, {8, 9, 10}}},
      {"networks.hdf5", "rate_and_length", {{1004, 1005, 1006}}},
      {"networks.hdf5", "integer_state", {{1, 2, 3}, {1, 2, 3}}},
      {"networks.hdf5", "batch", {{1, 1, 2, 2, 3, 3}}},
      {"networks.hdf5", "one_dimension", {{1, 2, 3}}},
      {"networks.hdf5", "many_threads", {{1, 2, 3}}},
      {"openvino.hdf5", "state", {{0, 0, 0}, {0, 3, 4}, {3, 4, 5}}},
      {"openvino.hdf5", "any_length", {{2, 4, 6}}},
      {"shared.hdf5", "openvino", {{1.5, 2.5, 3.5}}},
      {"shared.hdf5", "onnx", {{2, 4, 6}}},
      {"ordered.hdf5", "a", {{2, 4, 6}}},
  };
  for (const Case& example : cases) {
    // The converter is shared by all results of a row, because state must pass from block to
    // block, and is new for the next row, which must start without any.
    const std::unique_ptr<IVoiceConverter> voice = LoadConverter(example.file, example.key);
    for (const Block& result : example.results) {
      // The block has to be made anew each time, because ProcessSamples puts the result in its
      // place and may change its length.
      Block block{1, 2, 3};
      EXPECT_TRUE(voice->ProcessSamples(block).ok()) << example.key;
      EXPECT_EQ(block, result) << example.file << " " << example.key;
    }
  }
}

// These models load without complaint, which LoadConverter checks on the way. Their fault shows
// only when a block goes through them.
TEST(Operators, ReportResultsThatDontFitAndKeepTheBlock) {
  const std::pair<const char*, const char*> cases[] = {
      {"structure.hdf5", "unequal_sum"},     {"structure.hdf5", "unequal_rows"},
      {"structure.hdf5", "unequal_columns"}, {"structure.hdf5", "empty_sequence"},
      {"networks.hdf5", "scalar"},           {"networks.hdf5", "integers"},
      {"networks.hdf5", "shrinking_state"},  {"networks.hdf5", "short_input"},
      {"networks.hdf5", "channels"},         {"openvino.hdf5", "longer"},
      {"openvino.hdf5", "shorter"},          {"openvino.hdf5", "one_dimension"},
      {"openvino.hdf5", "half_state"},       {"shared.hdf5", "nameless"},
  };
  for (const auto& [file, key] : cases) {
    Block block{1, 2, 3};
    // The converter is a temporary that lives until the end of the full expression, so it is still
    // there while the block is processed.
    EXPECT_EQ(LoadConverter(file, key)->ProcessSamples(block).error(), ErrorCode::INTERNAL_ERROR)
        << file << " " << key;
    // A failure must not leave half a result behind: the host still has the sound it came with and
    // can play that.
    EXPECT_THAT(block, ElementsAre(1, 2, 3)) << file << " " << key;
  }
}

TEST(Operators, RefuseBrokenNetworks) {
  for (const char* key : {"no_float", "huge_state", "no_network"})
    EXPECT_EQ(FailureToLoad("networks.hdf5", key), ErrorCode::MODEL_LOAD_FAILED) << key;
  // These come from the same file as the networks above and must fail with another code, so the
  // two kinds of fault have to stay apart in the loader.
  for (const char* key : {"bad_first_state", "deep_first_state"})
    EXPECT_EQ(FailureToLoad("networks.hdf5", key), ErrorCode::ONNX_METADATA_ERROR) << key;
  for (const char* key : {"no_input", "late_embedding", "no_output", "integer_state", "no_xml"})
    EXPECT_EQ(FailureToLoad("openvino.hdf5", key), ErrorCode::MODEL_LOAD_FAILED) << key;
  EXPECT_EQ(FailureToLoad("shared.hdf5", "unknown"), ErrorCode::MODEL_LOAD_FAILED);
  EXPECT_EQ(FailureToLoad("gate.hdf5", "no_rate"), ErrorCode::MODEL_LOAD_FAILED);
}

// One converter loads the same model three times and only the provider changes, so a different
// outcome can come only from the provider.
TEST(Operators, RunOnTheProcessorUnlessTheBackEndIsMissing) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  const auto load = [&](ExecutionProvider provider) {
    const LoadModelOptions options{provider, 1};
    // The third argument is the speaker, for which this model needs no choice; the options come
    // after it.
    return voice->LoadUnifiedModel(TestModel("networks.hdf5"), "trimmed", nullptr, &options);
  };
  EXPECT_TRUE(load(ExecutionProvider::CUDA).ok());
  EXPECT_EQ(load(ExecutionProvider::OPENVINO).error(), ErrorCode::MODEL_LOAD_FAILED);
  EXPECT_EQ(load(ExecutionProvider::DIRECTML).error(), ErrorCode::MODEL_LOAD_FAILED);
}

// The network answers with the first sample of what lies before a window.
TEST(VoiceGate, AsksAboutEveryWindowWithWhatLiesBeforeIt) {
  const std::unique_ptr<IVoiceConverter> voice = LoadConverter("gate.hdf5", "a");
  // Windows are 256 samples long, so this block has them at 0, 256 and 512, and the last holds
  // only 88 samples.
  Block first(600, 0.1f);
  // The second window starts at 256, and the 32 samples before it start at 224, where this 1
  // stands. The network hears 288 samples at a time, so for the 88 of the third window it hears
  // 200 earlier ones, from 312 on, and finds 0.1 there.
  first[256 - 32] = 1;  // opens the second window; the third reaches back further, because it is short
  first[600 - 32] = 1;  // opens the first window of the next block
  // Windows that stay closed come out as zeros. The first has only silence before it, and the
  // third finds no 1.
  Block expected(600);
  // Copied before the call, which overwrites the block. Both samples of value 1 lie in closed
  // windows and are silenced in the result, so the next window opens only if the gate remembers
  // the input and not its own output.
  std::copy(first.begin() + 256, first.begin() + 512, expected.begin() + 256);
  ASSERT_TRUE(voice->ProcessSamples(first).ok());
  EXPECT_EQ(first, expected);

  // Exactly one window, without a 1 of its own. Only sample 568 of the block before, 32 samples
  // before this one, can open it, so the same converter has to be used.
  Block second(256, 0.1f);
  ASSERT_TRUE(voice->ProcessSamples(second).ok());
  EXPECT_EQ(second, Block(256, 0.1f));
}

// The network wants to hear 188 zeros and 100 samples.
TEST(VoiceGate, FillsAShortFirstBlockUpWithSilence) {
  // The 100 samples and 188 zeros make up the 288 that the network hears at a time. The block
  // comes back unchanged, so the gate has opened.
  Block block(100, 0.5f);
  ASSERT_TRUE(LoadConverter("short_gate.hdf5", "a")->ProcessSamples(block).ok());
  EXPECT_EQ(block, Block(100, 0.5f));
}

TEST(Speaker, IsChosenFromThePool) {
  // The speaker is either an id or an embedding. Plain numbers in the table are ids, and this
  // helper makes the other kind.
  const auto voice_like = [](std::vector<float> embedding, bool valid) {
    return SpeakerEmbeddingInfo{std::move(embedding), valid};
  };
  struct {
    const char* key;
    SpeakerEmbeddingInfo speaker;
    // What the speaker adds to a sample. Valid embeddings of 2 and -0.5 give the pool's 0.5 and
    // 0.25, while -8 and the one of two values are used as they are. An invalid embedding counts
    // for nothing: -0.5 then gives 0.5, as a drawn speaker does.
    float added;
  } const cases[] = {
      {"Masculine", {0, false}, 0.25},
      {"Masculine", {1, false}, 0.5},
      {"Masculine", {-1, false}, 0.5},  // drawn from the ids, which hold one
      {"Masculine", voice_like({2}, true), 0.5},
      {"Masculine", voice_like({-0.5}, true), 0.25},
      {"Masculine", voice_like({-8}, true), -8},  // like nobody
      {"Masculine", voice_like({2, 3}, true), 2},
      {"Masculine", voice_like({-0.5}, false), 0.5},
      {"Feminine", {-1, false}, 0.75},
  };
  for (const auto& [key, speaker, added] : cases) {
    const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
    ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("voices.hdf5"), key, &speaker, nullptr).ok());
    // A single zero, so that the result is just what the speaker adds. The expected values are
    // exact as floats and can be compared without a tolerance.
    Block block{0};
    ASSERT_TRUE(voice->ProcessSamples(block).ok());
    EXPECT_EQ(block[0], added) << key;
    // The voice stays for models that bring none.
    ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("no_voices.hdf5"), "a").ok());
    // The block isn't reset and goes in with the first result, so the same speaker is added a
    // second time: 0.25 becomes 0.5.
    ASSERT_TRUE(voice->ProcessSamples(block).ok());
    EXPECT_EQ(block[0], 2 * added) << key;
  }
}

}  // namespace
}  // namespace talvo::nn
