#include "pipeline/stages/stt_processor.h"

#include <gmock/gmock.h>

#include <stdexcept>
#include <thread>

#include "support/fake_speech_models.h"
#include "support/frame_sink.h"

namespace talvo::pipeline {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using Kind = ControlFrame::Kind;

class SttProcessorTest : public testing::Test {
 protected:
  SttProcessorTest() { stt_.Connect(&turns_); }
  ~SttProcessorTest() override { stt_.Stop(); }

  // Says how many milliseconds it has heard; it fails for 1, throws for 2 and hears nothing in 3.
  nn::Result<std::string> Transcribe(const std::vector<float>& samples) {
    const std::size_t ms = samples.size() / 16;
    heard_.Add(ms);
    if (ms == 1) return nn::ErrorCode::INTERNAL_ERROR;
    if (ms == 2) throw std::runtime_error("as asked");
    return ms == 3 ? "" : std::to_string(ms);
  }

  void Segment(std::size_t ms, std::chrono::seconds start = 1s, std::string_view tag = "A") {
    stt_.On(AudioFrame{.tag_ = std::string(tag),
                       .data_ = sound_.data(),
                       .size_ = 16 * ms,
                       .start_time_ = SystemTime(start)});
  }
  void Command(Kind kind) { stt_.On(ControlFrame{.kind_ = kind}); }

  const std::vector<float> sound_ = std::vector<float>(16000);
  support::Received<std::size_t> heard_;
  support::FrameSink<TextFrame> turns_;
  const SharedModel<nn::ISTT> model_ =
      support::Hold(support::FakeStt(std::bind_front(&SttProcessorTest::Transcribe, this)));
  SttProcessor stt_{model_};
};

TEST_F(SttProcessorTest, JoinsTheSegmentsOfATurnThatHaveWords) {
  Segment(100);
  Command(Kind::Reset);
  Segment(3);
  Command(Kind::EndTurn);
  Command(Kind::StartTurn);
  Segment(1, 2s);
  Segment(200, 3s);
  Segment(2, 4s);
  Command(Kind::StartTurn);
  Segment(300, 5s);
  Command(Kind::EndTurn);
  stt_.Start();
  const TextFrame turn = turns_.Await(1).at(0);
  stt_.Stop();
  EXPECT_EQ(turn.text_, "200 300");
  EXPECT_EQ(turn.tag_, "A");
  EXPECT_EQ(turn.start_time_, SystemTime(3s));
  EXPECT_EQ(turn.duration_ms_, 2300);
  EXPECT_EQ(stt_.EmittedCount(), 1);
  EXPECT_EQ(stt_.EndTurnCount(), 2);
}

TEST_F(SttProcessorTest, DoesNotListenBetweenCalls) {
  Segment(100, 1s, "");
  Segment(200, 2s, kListenOnlyTag);
  Segment(300, 3s);
  stt_.Start();
  EXPECT_THAT(heard_.Await(1), ElementsAre(300));
}

// Otherwise an SDK with many transcribers would end only after one more segment of each.
TEST_F(SttProcessorTest, LeavesTheModelAloneWhenItIsAbandonedWhileWaitingForIt) {
  std::stop_source abandoned;
  model_->Execute([&](nn::ISTT&) {
    Command(Kind::EndTurn);
    Segment(100);
    stt_.Start(abandoned.get_token());
    while (stt_.EndTurnCount() == 0) std::this_thread::sleep_for(5ms);  // the segment is next
    abandoned.request_stop();
  });
  stt_.Stop();
  EXPECT_THAT(heard_.All(), testing::IsEmpty());
}

TEST_F(SttProcessorTest, CountsWhatItsQueueLoses) {
  Segment(300);
  for (int i = 0; i < 300; ++i) Command(Kind::EndTurn);
  Command(Kind::StartTurn);
  EXPECT_EQ(stt_.EndTurnCount(), 45);
  EXPECT_EQ(stt_.TakeLostSound(), 300ms);
}

}  // namespace
}  // namespace talvo::pipeline
