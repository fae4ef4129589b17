// The graph, and the stages that work on queues.
#include "pipeline/graph/pipeline.h"

#include <gmock/gmock.h>

#include <stdexcept>

#include "pipeline/graph/async_processor.h"
#include "support/engine_log.h"
#include "support/frame_sink.h"

namespace talvo::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Kind = ControlFrame::Kind;

// Notes texts and commands, and passes texts on.
class NotingStage : public AsyncQueueProcessor<TextFrame, TextFrame> {
 public:
  // The test of exceptions looks for this name in the log, where the worker puts it before what
  // was thrown.
  NotingStage() : AsyncQueueProcessor("Noting") {}
  // Filled on the stage's worker and read by the test, which blocks in Await() until enough
  // entries have arrived.
  support::Received<std::string> seen;

 private:
  void Process(TextFrame&& frame) override {
    // Thrown before anything is noted or emitted, so the frame leaves no trace in `seen`, and the
    // worker goes on with the next one.
    if (frame.text_ == "throw") throw std::runtime_error("as asked");
    // Has to come before Emit(), which may move the text out of the frame.
    seen.Add(frame.text_);
    Emit(std::move(frame));
  }
  void OnControlFrame(const ControlFrame&) override { seen.Add("command"); }
};

class PipelineTest : public testing::Test {
 protected:
  void Send(const std::string& text, std::uint64_t generation = 0) {
    stage_.On(TextFrame{.generation_ = generation, .text_ = text});
  }

  Pipeline pipeline_{"test", 1, 1};
  // The pipeline owns the stage and this is only a reference to it, so `pipeline_` must be
  // declared first: it is already used here.
  NotingStage& stage_ = pipeline_.Add<NotingStage>("first");
};

TEST_F(PipelineTest, GivesEveryLinkedNodeTheFrame) {
  auto& second = pipeline_.Add<NotingStage>("second");
  support::FrameSink<TextFrame> outside;
  pipeline_.Link(stage_, second);
  pipeline_.Link(stage_, outside);
  pipeline_.Start();
  // A text this long lies on the heap, so moving it to the first receiver would leave the second
  // with an empty string. Both checks below hold only if each link gets a text of its own.
  Send("a text that is too long to be kept inside its string");
  EXPECT_EQ(second.seen.Await(1).at(0), "a text that is too long to be kept inside its string");
  EXPECT_EQ(outside.Await(1).at(0).text_, "a text that is too long to be kept inside its string");
  EXPECT_EQ(pipeline_.Edges().at(0).from_ + ">" + pipeline_.Edges().at(0).to_, "first>second");
  // `outside` was linked but never added, so NameOf() finds no entry that owns it.
  EXPECT_EQ(pipeline_.Edges().at(1).to_, "unknown");
  // `outside` is local and goes before the fixture's pipeline, so the threads that emit into it
  // must have ended by then.
  pipeline_.Stop();
}

// Neither the Stop() before the first start nor the second Start() leaves a step. The destructor
// then stops b before a, and only after that deletes b and a, which gives "-b -a ~b ~a" and not
// "-b ~b -a ~a".
TEST(PipelineOrderTest, StopsAllNodesBeforeAnyGoes) {
  struct Node {
    Node(std::string name, std::string& steps) : name(std::move(name)), steps(steps) {}
    ~Node() { steps += " ~" + name; }
    void Start(const std::stop_token&) { steps += " +" + name; }
    void Stop() { steps += " -" + name; }
    const std::string name;
    std::string& steps;
  };
  // Outlives the inner scope, since the nodes still write to it from their destructors.
  std::string steps;
  {
    Pipeline pipeline("test", 1, 1);
    pipeline.Add<Node>("a", "a", steps);
    pipeline.Add<Node>("b", "b", steps);
    pipeline.Stop();
    pipeline.Start();
    pipeline.Start();
  }
  EXPECT_EQ(steps, " +a +b -b -a ~b ~a");
}

TEST_F(PipelineTest, WorksInOrderAndSurvivesAnException) {
  const support::EngineLog log;
  pipeline_.Start();
  // Shows that a stage can be started again. As no thread runs from here on, the four items below
  // are all queued before the first is taken, which makes their order certain.
  pipeline_.Stop();
  Send("a");
  Send("throw");
  stage_.On(ControlFrame{.kind_ = Kind::EndTurn});
  Send("b");
  pipeline_.Start();
  // Four items went in but three come out: "throw" is lost, and the command keeps its place
  // between the texts.
  EXPECT_THAT(stage_.seen.Await(3), ElementsAre("a", "command", "b"));
  pipeline_.Stop();
  EXPECT_THAT(log.Text(), HasSubstr("error: Worker::WorkerLoop: Noting lost a frame: as asked"));
}

// The command is the oldest entry, so by age alone it would be the first to go. Of 301 entries 256
// remain: the command and the 255 texts from 46 to 300, while texts 1 to 45 are lost.
TEST_F(PipelineTest, LosesTheOldestFramesButNoCommandWhenItIsBehind) {
  stage_.On(ControlFrame{.kind_ = Kind::EndTurn});
  for (int i = 1; i <= 300; ++i) Send(std::to_string(i));
  pipeline_.Start();
  const std::vector<std::string> seen = stage_.seen.Await(256);
  EXPECT_THAT((std::vector{seen.at(0), seen.at(1), seen.back()}), ElementsAre("command", "46", "300"));
}

// Cancel at generation 5 makes "four" outdated, but not "five". StartTurn carries a 9 and yet
// doesn't raise the limit, or "five" would be lost too. Reset at 0 brings the limit down again, so
// "zero" passes.
TEST_F(PipelineTest, DropsFramesOfAGenerationBeforeTheLastReset) {
  pipeline_.Start();
  stage_.On(ControlFrame{.generation_ = 5, .kind_ = Kind::Cancel});
  stage_.On(ControlFrame{.generation_ = 9, .kind_ = Kind::StartTurn});
  Send("four", 4);
  Send("five", 5);
  stage_.On(ControlFrame{.generation_ = 0, .kind_ = Kind::Reset});
  Send("zero", 0);
  EXPECT_THAT(stage_.seen.Await(5), ElementsAre("command", "command", "five", "command", "zero"));
}

}  // namespace
}  // namespace talvo::pipeline
