/*
 * Pushes sound through a source, the resampler and a sink, and compares the samples that arrive.
 * All of it happens inside the pushing call, so no test has to wait. The source and the resampler
 * draw on the same pool of two buffers, and a conversion needs one for the input and one for the
 * output. A test that pushes more than once therefore empties the sink in between.
 */
#include "pipeline/graph/resampler_processor.h"

#include <gmock/gmock.h>

#include "pipeline/graph/audio_source.h"
#include "samples/resampler.h"
#include "support/frame_sink.h"

namespace talvo::pipeline {
namespace {

using testing::Each;
using testing::IsEmpty;
using Samples = std::vector<float>;

struct Chain {
  explicit Chain(std::uint32_t target_channels)
      : resampler(pool, std::make_unique<SrcResampler>(), 16000, target_channels) {
    source.Connect(&resampler);
    resampler.Connect(&output);
  }

  Samples TakeOutput() {
    Samples all;
    for (const AudioFrame& frame : output.All())
      all.insert(all.end(), frame.data_, frame.data_ + frame.size_);
    output.Clear();
    return all;
  }

  // Stands before the source and the resampler because both are built from it, and members are
  // initialised in the order of their declaration.
  const std::shared_ptr<AudioBufferPool> pool = AudioBufferPool::Create(2, 16);
  AudioSource source{pool};
  ResamplerProcessor resampler;
  support::FrameSink<AudioFrame> output;
};

// The rate is 16000 on both sides, so only the channels change. An empty `out` stands for a
// dropped frame.
TEST(ResamplerProcessorTest, KnowsMonoAndStereo) {
  struct Case {
    std::uint32_t from, to;
    Samples in, out;
  };
  for (const Case& each : std::vector<Case>{{1, 1, {1, 2}, {1, 2}},
                                            {2, 1, {1, 3, 5, 7, 9}, {2, 6}},
                                            {1, 2, {1, 2}, {1, 1, 2, 2}},
                                            {4, 1, {1, 2, 3, 4}, {}},
                                            {0, 1, {1, 2}, {}}}) {
    Chain chain(each.to);
    // True even for the cases with 4 and 0 channels: the source isn't told that a later node
    // dropped its frame.
    EXPECT_TRUE(chain.source.PushAudio(each.in, 16000, each.from));
    EXPECT_EQ(chain.TakeOutput(), each.out) << each.from << " to " << each.to;
  }
}

TEST(ResamplerProcessorTest, ConvertsFramesAsOneStreamButSegmentsEachByItself) {
  Chain chain(1);
  // 960 stereo samples are 480 in each channel, as long as the silent mono frame.
  const Samples loud(960, 0.5F), silent(480);
  chain.source.PushAudio(loud, 48000, 2);
  chain.TakeOutput();
  chain.source.PushAudio(silent, 48000, 1);
  const Samples following = chain.TakeOutput();
  // From 48000 to 16000 leaves a third: 480 samples become 160.
  EXPECT_EQ(following.size(), 160);
  // Silence went in, yet it begins near 0.5, because the resampler still holds the end of the loud
  // frame.
  EXPECT_NEAR(following.at(0), 0.5, 0.01);

  chain.source.PushAudio(loud, 48000, 2);
  chain.TakeOutput();
  const SystemTime start(std::chrono::seconds(7));
  // The same silence after the same loud frame, but with a start time. That resets the resampler,
  // so nothing of the loud frame is left and the output is zero throughout.
  chain.resampler.On(AudioFrame{
      .tag_ = "A", .data_ = silent.data(), .size_ = 480, .sample_rate_ = 48000, .start_time_ = start});
  EXPECT_EQ(chain.output.All().at(0).tag_, "A");
  EXPECT_EQ(chain.output.All().at(0).start_time_, start);
  EXPECT_THAT(chain.TakeOutput(), Each(0));
}

TEST(ResamplerProcessorTest, DropsSoundWhenThePoolIsEmpty) {
  Chain chain(1);
  const Samples stereo{1, 1};
  // Leaves one buffer, which the source takes. The resampler then finds none, and the push
  // succeeds although nothing arrives.
  const BufferHandle first = chain.pool->Acquire();
  EXPECT_TRUE(chain.source.PushAudio(stereo, 16000, 2));
  // Gets the buffer that the dropped frame has given back. Now the source itself finds none, and
  // the push fails.
  const BufferHandle second = chain.pool->Acquire();
  EXPECT_FALSE(chain.source.PushAudio(stereo, 16000, 2));
  EXPECT_THAT(chain.output.All(), IsEmpty());
}

}  // namespace
}  // namespace talvo::pipeline
