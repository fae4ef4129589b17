// The worker is started after the sound and the marks have been given, so that it finds them all at once.
// The model is taken to hear 40 ms late, and so a segment that silence ends is 40 ms shorter than its sound.
#include "pipeline/stages/vad_segmenter.h"

#include <gmock/gmock.h>

#include "models/test_models.h"
#include "support/engine_log.h"

namespace talvo::pipeline {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class VadSegmenterTest : public testing::Test, public Sink<AudioFrame>, public Sink<ControlFrame> {
 protected:
  // A silence of 100 ms ends a segment.
  void Create(VadSegmenter::VadModelHandle model = Load("st_vad"), std::uint32_t longest_ms = 0) {
    if (model.processor) {
      model.processor->SetOffsetHoldMs(100);
      model.processor->SetMaxSegmentDurationMs(longest_ms);
    }
    vad_ = std::make_unique<VadSegmenter>(std::move(model), AudioBufferPool::Create(4, 1600));
    vad_->Connect(this);
    vad_->SetControlTarget(this);
    vad_->SetEventCallback([this](const VadSegmenter::Event& event) {
      events_.push_back((event.type == VadSegmenter::EventType::Start ? "start " : "end ") +
                        event.context_tag);
    });
  }

  static VadSegmenter::VadModelHandle Load(const std::string& key) {
    return VadSegmenter::LoadVadModel(test::TestModel("speech.hdf5"), key);
  }

  void Push(std::size_t ms, float loudness) {
    const std::vector<float> sound(16 * ms, loudness);
    vad_->On(AudioFrame{.data_ = sound.data(), .size_ = sound.size()});
  }

  // Has the worker do all up to the last flush.
  void Run() {
    vad_->Start();
    EXPECT_TRUE(vad_->WaitForFlush(10s));
    vad_->Stop();
  }

  void On(AudioFrame&& frame) override {
    if (!frame.HasStartTime()) return;
    output_.push_back(
        fmt::format("{} ms of {} in '{}'", frame.size_ / 16, std::ranges::max(frame.Samples()), frame.tag_));
    starts_.push_back(frame.start_time_);
  }
  void On(ControlFrame&& frame) override {
    output_.emplace_back(frame.kind_ == ControlFrame::Kind::StartTurn ? "(" : ")");
  }

  std::unique_ptr<VadSegmenter> vad_;
  std::vector<std::string> output_;
  std::vector<std::string> events_;
  std::vector<SystemTime> starts_;
};

TEST_F(VadSegmenterTest, KeepsCallsApartThatAreInTheRingTogether) {
  Create();
  vad_->SetContextTag("A");
  Push(250, 1);
  vad_->SetIsLast();
  vad_->SetIsLast();
  Push(100, 9);  // of no call
  vad_->SetContextTag("B");
  Push(70, 2);
  vad_->SetIsLast();
  vad_->SetContextTag("C");
  Push(200, 3);
  vad_->SetIsLast();
  EXPECT_FALSE(vad_->WaitForFlush(0ms));
  Run();
  EXPECT_THAT(output_, ElementsAre("(", "210 ms of 1 in 'A'", ")", "(", "30 ms of 2 in 'B'", ")", "(",
                                   "200 ms of 3 in 'C'", ")"));
  EXPECT_THAT(events_, ElementsAre("start A", "end A", "start B", "end B", "start C", "end C"));
  EXPECT_EQ(vad_->EndTurnsSent(), 3);
}

TEST_F(VadSegmenterTest, GivesLaterTurnsLaterStartsWhenSoundComesInABurst) {
  Create();
  vad_->SetContextTag("A");
  Push(100, 1);
  Push(200, 0);
  Push(700, 2);
  vad_->SetIsLast();
  Run();
  ASSERT_EQ(starts_.size(), 2);
  EXPECT_GE(starts_[1], starts_[0] + 1ms);
}

TEST_F(VadSegmenterTest, CutsLongSpeechWithoutTellingOfAnEnd) {
  Create(Load("st_vad"), 300);
  vad_->SetContextTag("A");
  Push(400, 1);
  vad_->SetIsLast();
  Run();
  EXPECT_THAT(output_, ElementsAre("(", "300 ms of 1 in 'A'", ")", "(", "100 ms of 1 in 'A'", ")"));
  EXPECT_THAT(events_, ElementsAre("start A", "start A", "end A"));
}

TEST_F(VadSegmenterTest, DiscardsOpenSpeechForANewTag) {
  Create();
  vad_->SetContextTag("A");
  Push(200, 1);
  vad_->SetContextTag("B");
  Push(100, 2);
  vad_->SetIsLast();
  Run();
  EXPECT_THAT(output_, ElementsAre(")", "(", "100 ms of 2 in 'B'", ")"));
  EXPECT_THAT(events_, ElementsAre("start A", "end A", "start B", "end B"));
}

TEST_F(VadSegmenterTest, CompletesAFlushByAResetAndKeepsTheNextCall) {
  Create();
  vad_->SetContextTag("A");
  Push(200, 1);
  vad_->SetIsLast();
  vad_->On(ControlFrame{.kind_ = ControlFrame::Kind::Reset});
  vad_->SetContextTag("B");
  Push(100, 2);
  vad_->SetIsLast();
  Run();
  EXPECT_THAT(output_, ElementsAre("(", "100 ms of 2 in 'B'", ")"));
}

TEST_F(VadSegmenterTest, FindsNothingWithoutAModelButCompletesItsFlushes) {
  const support::EngineLog log;
  std::array models{Load("unknown"), VadSegmenter::LoadVadModel("speech.HDF5", "st_vad"),
                    VadSegmenter::VadModelHandle()};
  for (VadSegmenter::VadModelHandle& model : models) {
    Create(std::move(model));
    vad_->SetContextTag("A");
    Push(1000, 1);
    vad_->SetIsLast();
    Run();
  }
  EXPECT_THAT(output_, IsEmpty());
  EXPECT_THAT(log.Text(), HasSubstr("key 'unknown': MODEL_KEY_NOT_FOUND"));
  EXPECT_THAT(log.Text(), HasSubstr("'speech.HDF5' is not a model file"));
}

}  // namespace
}  // namespace talvo::pipeline
