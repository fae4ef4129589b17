// The context with its window and its stage. Unless a test says otherwise, the model writes in capitals.
#include "pipeline/stages/pii_context.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <stdexcept>

#include "pipeline/stages/pii_processor.h"
#include "support/engine_log.h"
#include "support/fake_speech_models.h"
#include "support/frame_sink.h"

namespace talvo::pipeline {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Answer = nn::Result<std::string>;

// Goes on behind what it has put in, so a replacement that contains the old text isn't replaced
// again.
std::string Replaced(std::string text, const std::string& old, const std::string& with) {
  for (auto at = text.find(old); at != text.npos; at = text.find(old, at + with.size()))
    text.replace(at, old.size(), with);
  return text;
}

std::string Capitals(std::string text) {
  std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::toupper(c); });
  return text;
}

// So many times the word.
std::string Words(const std::string& word, int count) {
  return fmt::format("{}", fmt::join(std::vector(count, word), " "));
}

// The fake model passes each question to Redact, which notes it and lets answer_ reply; a test
// changes the model by assigning answer_. Turns that leave the context are collected in left_.
class PiiContextTest : public testing::Test {
 protected:
  // The timer's thread may still ask answer_ or add to left_, so it has to end while they exist.
  ~PiiContextTest() override { context_->StopTimer(); }

  // Here "|" stands for the separator.
  Answer Redact(const std::string& text) {
    // Noted before answer_ is asked, so an answer that counts the inputs counts its own question
    // too.
    const std::string input = Replaced(text, " [<DEL>] ", "|");
    inputs_.Add(input);
    const Answer answer = answer_(input);
    return answer.ok() ? Replaced(answer.value(), "|", " [<DEL>] ") : answer;
  }

  // The second is the turn's start time, which decides its place among waiting turns. Runs no
  // cycle unless room must be made.
  void Queue(const std::string& text, int second, bool outbound = true, const std::string& call = "A") {
    const auto emit = [this, text](TextFrame&& frame, const std::string& unredacted) {
      EXPECT_EQ(unredacted, text);
      left_.Add(frame.text_);
    };
    context_->Queue(
        {{.tag_ = call, .text_ = text, .start_time_ = SystemTime(1s * second)}, outbound, emit, [this] {
           ++cleared_;
         }});
  }

  // Speaks one second after the turn before, then runs the cycles that are due without force.
  void Say(const std::string& text, bool outbound = true, const std::string& call = "A") {
    Queue(text, ++second_, outbound, call);
    context_->RunDueCycles();
  }

  // Forces cycles until no turn is held. Returns all that has left since the list was last
  // emptied, not only what left here.
  std::vector<std::string> Drain() {
    while (context_->TryForceCycle()) {
    }
    return left_.All();
  }

  support::Received<std::string> inputs_;
  support::Received<std::string> left_;
  int cleared_ = 0;
  int second_ = 0;
  std::function<Answer(const std::string&)> answer_ = Capitals;
  const SharedModel<nn::IPIIRedaction> model_ =
      support::Hold(support::FakePii(std::bind_front(&PiiContextTest::Redact, this)));
  // With a tick of an hour the timer stays out of the way, and cycles run only where a test causes
  // them.
  std::shared_ptr<PiiContext> context_ = std::make_shared<PiiContext>(model_, QsiTiming{.tick = 1h});
};

TEST_F(PiiContextTest, HoldsATurnUntilAnotherMakesTenWords) {
  Say(Words("a", 5));
  Say("b\tb\n b  b", false);
  EXPECT_THAT(left_.All(), IsEmpty());
  // The tenth word: 5 + 4 + 1. The first turn leaves, then the second, for which the past still
  // counts: 5 + 4 + 1 again. The third has no turn after it and stays until it is forced.
  Say("c");
  EXPECT_THAT(left_.All(), ElementsAre("A A A A A", "B\tB\n B  B"));
  EXPECT_THAT(Drain(), testing::SizeIs(3));
  EXPECT_THAT(inputs_.All(), testing::Each("a a a a a|b\tb\n b  b|c"));

  // Many words are not enough: without a later turn no cycle is due.
  Say(Words("d", 20));
  EXPECT_THAT(left_.All(), testing::SizeIs(3));
}

TEST_F(PiiContextTest, OrdersTheDirectionsByTheirStartTimes) {
  // Held at once because nothing else is, so its late start time doesn't matter. The others are
  // sorted, and of the two at second 3 the outbound one goes first.
  Queue("held", 5);
  Queue("third", 3, false);
  Queue("second", 3);
  Queue("fourth", 4);
  Queue("first", 2, false);
  EXPECT_THAT(Drain(), ElementsAre("HELD", "FIRST", "SECOND", "THIRD", "FOURTH"));
  EXPECT_EQ(inputs_.All().front(), "held|first|second|third|fourth");
}

TEST_F(PiiContextTest, GivesTheModelAsMuchOfThePastAsFits) {
  struct Case {
    std::vector<int> past;  // words in each turn
    int held, future;
    std::size_t turns_of_past;
  };
  // The past may have 30 words, or what held and future leave of 50 if that is less. In the second
  // case 50 - 20 leaves 30, and both turns of 15 fit; in the third, 50 - 21 leaves 29, and only
  // the latest does. In the fourth nothing is left, but one turn is given anyway. In the last,
  // words would allow all six turns, but only four are kept for a direction.
  for (const Case& each : std::vector<Case>{{{20, 15, 10}, 10, 5, 2},
                                            {{15, 15}, 15, 5, 2},
                                            {{15, 15}, 15, 6, 1},
                                            {{5, 40}, 45, 10, 1},
                                            {{1, 1, 1, 1, 1, 1}, 1, 1, 4}}) {
    context_->Clear("");
    for (const int words : each.past) Say(Words("p", words));
    Drain();
    Queue(Words("h", each.held), ++second_);
    Queue(Words("f", each.future), ++second_);
    context_->TryForceCycle();
    const std::string input = inputs_.All().back();
    // One separator stands between neighbours, so past, held and one future turn make one more
    // than the turns of the past.
    EXPECT_EQ(std::ranges::count(input, '|'), each.turns_of_past + 1) << input;
    EXPECT_THAT(input, HasSubstr(Words("p", each.past.back()) + "|h"));
  }
}

TEST_F(PiiContextTest, NeverLetsOutWhatTheModelHasNotRedacted) {
  const auto alone = [](const std::string& text) { return text.find('|') == text.npos; };
  // The first three fail for the window and for the turn alone, so a placeholder leaves. The
  // others spoil only the window, by an error, a lost separator, one too many or an empty part for
  // the held turn, and the turn alone gives the result.
  const std::vector<std::pair<std::function<Answer(const std::string&)>, std::string>> cases{
      {[](const std::string& text) -> Answer { throw std::runtime_error(text); }, "[REDACTED]"},
      {[](const std::string&) { return nn::ErrorCode::INTERNAL_ERROR; }, "[REDACTED]"},
      {[](const std::string&) { return std::string(); }, "[REDACTED]"},
      {[&](auto& text) { return alone(text) ? Answer(Capitals(text)) : nn::ErrorCode::INTERNAL_ERROR; },
       "JOHN"},
      {[](const std::string& text) { return Capitals(Replaced(text, "|", " ")); }, "JOHN"},
      {[&](const std::string& text) { return alone(text) ? Capitals(text) : "|" + text; }, "JOHN"},
      {[&](const std::string& text) { return alone(text) ? Capitals(text) : "|[NAME]"; }, "JOHN"},
  };
  const support::EngineLog log;
  for (const auto& [model, expected] : cases) {
    answer_ = model;
    context_->Clear("");
    Say("john");
    Say("smith");
    EXPECT_TRUE(context_->TryForceCycle());
    EXPECT_EQ(left_.All().back(), expected);
  }
  // The first model throws its input as the message, so this would also catch an error text that
  // is logged.
  EXPECT_THAT(log.Text(), Not(HasSubstr("john")));
}

TEST_F(PiiContextTest, PrefersAnEarlierRedactionThatHidesMoreNumbers) {
  // The earlier answer wins only with a strictly lower score. In the second case it also hides the
  // 33, yet the later one is expected.
  for (const auto& [earlier, later, expected] : {std::tuple{"[X] [X] 33", "[X] 2222 33", "[X] [X] 33"},
                                                 {"[X] 2222 [X]", "[Y] 2222 33", "[Y] 2222 33"},
                                                 {"[X] 2222 33", "[Y] [Y] 33", "[Y] [Y] 33"}}) {
    // Taken from the back, so the earlier answer stands last. There are just two, one for each
    // cycle: "card" is held in the first, the number in the second. The pointer lets copies of the
    // function share them.
    auto answers = std::make_shared<std::vector<std::string>>(std::vector<std::string>{later, earlier});
    answer_ = [answers](const std::string&) {
      std::string answer = "card|" + answers->back();
      answers->pop_back();
      return answer;
    };
    context_->Clear("");
    Say("card");
    Say("4111 2222 33");
    EXPECT_EQ(Drain().back(), expected);
  }
}

TEST_F(PiiContextTest, GivesEachTurnItsOwnWordsWhenOneArrivesDuringACycle) {
  // Only the first answer hides the number, and it is about "held" and "late". The second is of no use.
  answer_ = [this](const std::string& text) -> Answer {
    const std::size_t asked = inputs_.All().size();
    // Runs inside the cycle, on the thread that has cycle_mutex_. That works only because the
    // queue has room; to make room, Queue would lock the same mutex again.
    if (asked == 1) Queue("early", 2, false);
    if (asked == 2) return nn::ErrorCode::INTERNAL_ERROR;
    return Capitals(asked == 1 ? Replaced(text, "222", "[X]") : text);
  };
  Queue("held", 1);
  Queue("late 222", 3);
  // "early" now stands before "late 222", so the first answer must find its turn by number, not by
  // place. The last cycle leaves 222 readable, and the kept "LATE [X]" wins over it.
  EXPECT_THAT(Drain(), ElementsAre("HELD", "EARLY", "LATE [X]"));
}

TEST_F(PiiContextTest, MakesRoomInPlaceOfLosingTurns) {
  std::vector<std::string> said;
  // Turn 0 is held and 1 to 8 fill the queue. Turn 9 finds no room and forces one cycle, which
  // lets 0 out and holds 1.
  for (int i = 0; i < 10; ++i) Queue(said.emplace_back(std::to_string(i)), i);
  EXPECT_THAT(left_.All(), ElementsAre("0"));
  EXPECT_EQ(Drain(), said);
}

TEST_F(PiiContextTest, LetsACallOutBeforeItHoldsTheNext) {
  Say("a");
  Say("b", false);
  // Turns of two calls never wait together, so both of the first call are forced out, though they
  // have only two words.
  Say(Words("c", 9), true, "B");
  EXPECT_THAT(left_.All(), ElementsAre("A", "B"));
  Say("d", true, "B");
  // Nine words and one make the cycle due, and the past of call A is neither counted nor shown to
  // the model.
  EXPECT_EQ(inputs_.All().back(), Words("c", 9) + "|d");

  context_->Clear("A");
  // Only the past of A was left, and its turns have been emitted already; on_cleared_ is for turns
  // that haven't.
  EXPECT_EQ(cleared_, 0);
  Queue("e", 9, true, "B");
  context_->Clear("B");
  // Both the held "d" and the waiting "e".
  EXPECT_EQ(cleared_, 2);
  EXPECT_FALSE(context_->TryForceCycle());
}

TEST_F(PiiContextTest, LetsATurnGoWhenItHasWaitedAndNobodySpeaks) {
  // Each timing leaves one of the two limits to cause the wait, so each is tested by itself.
  for (const QsiTiming& timing : {QsiTiming{.hold = 50ms, .quiet = 0ms, .tick = 1ms},
                                  QsiTiming{.hold = 0ms, .quiet = 50ms, .tick = 1ms}}) {
    context_ = std::make_shared<PiiContext>(model_, timing);
    left_.Clear();
    const auto start = std::chrono::steady_clock::now();
    // Without this, the quiet would be counted from the clock's epoch and would seem long enough
    // at once.
    context_->NoteSpeechStart();
    Say("alone");
    EXPECT_THAT(left_.Await(1), ElementsAre("ALONE"));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 50ms);
  }
}

// Otherwise an SDK with many transcribers would end only after one more redaction of each.
TEST_F(PiiContextTest, AsksTheModelNoMoreOnceItIsAbandoned) {
  std::stop_source abandoned;
  context_ = std::make_shared<PiiContext>(model_, QsiTiming{.tick = 1h}, abandoned.get_token());
  answer_ = [&](const std::string&) {
    // Stops during the first question. The failed window then isn't followed by a question about
    // "john" alone, and no cycle begins for "smith".
    abandoned.request_stop();
    return nn::ErrorCode::INTERNAL_ERROR;
  };
  Say("john");
  Say("smith");
  Drain();
  EXPECT_THAT(inputs_.All(), ElementsAre("john|smith"));
}

TEST_F(PiiContextTest, ReturnsTurnsThroughTheirStage) {
  support::FrameSink<TextFrame> output;
  support::Received<std::string> unredacted;
  PiiProcessor stage(context_, true, [&](SystemTime, const std::string& text) { unredacted.Add(text); });
  stage.Connect(&output);
  // Nine words and the one of the next frame make ten, so this turn leaves without force and "b"
  // stays held.
  stage.On(TextFrame{.tag_ = "A", .text_ = Words("a", 9), .start_time_ = SystemTime(1s), .duration_ms_ = 7});
  stage.On(TextFrame{.tag_ = "A", .text_ = "b", .start_time_ = SystemTime(2s)});
  stage.Start();
  const TextFrame turn = output.Await(1).at(0);
  stage.Stop();
  EXPECT_EQ(turn.text_, Words("A", 9));
  // The start of 1 s and the duration of 7 ms have come through the context with the text.
  EXPECT_EQ(turn.EndTime(), SystemTime(1007ms));
  EXPECT_THAT(unredacted.All(), ElementsAre(Words("a", 9)));
  context_->Clear("A");
  EXPECT_EQ(stage.TakenCount(), 2);
  // Clearing the call dropped the held "b", and the stage counts it.
  EXPECT_EQ(stage.DroppedCount(), 1);

  // The stage is stopped, so nothing takes these frames away. Just one more drop is expected,
  // which means that 256 of them fit.
  for (int i = 0; i < 257; ++i) stage.On(TextFrame{.tag_ = "A", .text_ = "too many"});
  EXPECT_EQ(stage.DroppedCount(), 2);
}

}  // namespace
}  // namespace talvo::pipeline
