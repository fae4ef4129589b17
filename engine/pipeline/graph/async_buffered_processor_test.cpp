#include "pipeline/graph/async_buffered_processor.h"

#include <gmock/gmock.h>

#include "pipeline/graph/audio_source.h"
#include "samples/resampler.h"
#include "support/frame_sink.h"

namespace talvo::pipeline {
namespace {

using testing::ElementsAre;
using Samples = std::vector<float>;

// Takes chunks of three samples from a ring of eight. A reset is noted as a chunk of none.
class ChunkStage : public AsyncBufferedProcessor {
 public:
  explicit ChunkStage(std::unique_ptr<IAudioResampler> resampler = nullptr)
      : AsyncBufferedProcessor(
            "Chunks", AudioBufferPool::Create(8, 8),
            {.chunk_samples = 3, .ring_samples = 7, .sample_rate = 8000, .input_rate = 16000},
            std::move(resampler)) {
    source_.Connect(this);
  }
  ~ChunkStage() override { Stop(); }

  void Push(const Samples& samples) { source_.PushAudio(samples, 16000, 1); }
  support::Received<Samples> chunks;

 private:
  void ProcessChunk(std::span<const float> chunk, std::span<float> output) override {
    output[0] = chunk[2];
    chunks.Add({chunk.begin(), chunk.end()});
  }
  void OnReset() override { chunks.Add({}); }

  AudioSource source_{AudioBufferPool::Create(1, 8)};
};

TEST(AsyncBufferedProcessorTest, MakesChunksOfWhatFitsIntoTheRing) {
  support::FrameSink<AudioFrame> output;
  ChunkStage stage;
  stage.Connect(&output);
  stage.Push({1, 2});
  stage.Push({3, 4, 5});
  stage.Push({0, 0, 0, 0});  // one too many
  stage.Push({6, 7, 8});
  stage.Start();
  stage.chunks.Await(2);
  stage.Push({9});
  EXPECT_THAT(stage.chunks.Await(3), ElementsAre(Samples{1, 2, 3}, Samples{4, 5, 6}, Samples{7, 8, 9}));
  const AudioFrame second = output.Await(2).at(1);
  EXPECT_EQ(Samples(second.data_, second.data_ + second.size_), (Samples{6, 0, 0}));
  EXPECT_EQ(second.sample_rate_, 8000);
}

TEST(AsyncBufferedProcessorTest, ResetsOnceAndKeepsWhatCameAfterwards) {
  ChunkStage stage;
  stage.Push({1, 2, 3, 4});
  stage.On(ControlFrame{.kind_ = ControlFrame::Kind::Reset});
  stage.On(ControlFrame{.kind_ = ControlFrame::Kind::Reset});
  stage.Push({5, 6});
  stage.On(ControlFrame{.kind_ = ControlFrame::Kind::StartTurn});
  stage.Push({7});
  stage.Start();
  EXPECT_THAT(stage.chunks.Await(2), ElementsAre(Samples{}, Samples{5, 6, 7}));
}

TEST(AsyncBufferedProcessorTest, ConvertsTheRateWhenItHasAResampler) {
  ChunkStage stage(std::make_unique<SrcResampler>(SRC_ZERO_ORDER_HOLD));
  stage.Push({1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2});  // too long for the ring as it is
  stage.Start();
  EXPECT_THAT(stage.chunks.Await(2), ElementsAre(Samples{1, 1, 1}, Samples{2, 2, 2}));
}

}  // namespace
}  // namespace talvo::pipeline
