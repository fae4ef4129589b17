// A controller with real small models. No test has more than a second of sound under way at a time, so none
// is dropped however slow the machine is.
#include "pipeline/controller/qsi_controller.h"

#include <gmock/gmock.h>

#include <future>
#include <map>
#include <thread>

#include "models/spoken_words.h"
#include "models/test_models.h"
#include "support/engine_log.h"
#include "support/event.h"
#include "support/fake_speech_models.h"
#include "support/received.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Clock = std::chrono::steady_clock;

// Drives controllers through their public calls and checks what comes back through their callbacks
// and the log. Owner wraps a controller and collects what its callbacks report in lists that a
// test can wait on, and the fixture holds the configuration, the log and one Owner. A typical test
// calls Initialize(), opens a call by giving SetQSIContext an id, pushes sound, closes the call
// with an empty id and awaits the reports. A fake model has to be put in place before
// Initialize(), because the controller takes its models there.
constexpr DeviceType kMicrophone = DeviceType::Microphone, kSpeaker = DeviceType::Speaker;

// A controller, and what it has reported.
struct Owner {
  explicit Owner(const QsiTiming& timing = {.drain = 60s})
      : controller(
            [this](const QSITranscriptEvent& event) {
              transcripts.Add(event);
              reports.Add(event.call_id + ": " + event.text);
              // Thrown only after the text has been recorded, so a test can see both the
              // transcript and that the controller survives the exception.
              if (event.text == "no") throw std::runtime_error("no");
            },
            [this](const QSIVadEvent& event) {
              activity.Add(fmt::format("{} {} '{}'", event.direction, event.event, event.call_id));
            },
            [this](const std::string& call_id) { reports.Add(call_id + " drained"); },
            [this](const QSIEocEvent& event) { ends.Add(event.call_id); }, timing) {}

  void Push(const std::vector<float>& sound, DeviceType device = kMicrophone) {
    controller.PushAudio(device, sound.data(), sound.size(), 16000, 1);
  }

  // One word, and the silence that ends its turn.
  void Turn(const std::string& word, DeviceType device = kMicrophone) {
    // Counted before the push, so that the start and the end awaited below belong to this word.
    // The start is awaited before the silence goes in, and the last check fails if a word was
    // split and brought more than two events. Transcripts are not awaited, so a turn can finish
    // here while a model is still blocked.
    const std::size_t before = activity.All().size();
    Push(test::Speech(word), device);
    activity.Await(before + 1);
    Push(std::vector<float>(16000), device);
    EXPECT_EQ(activity.Await(before + 2).size(), before + 2);
  }

  // No silence follows the words, so it is the closing of the call that has to end the turn.
  // Nothing is awaited, which lets calls follow each other at once.
  void Call(const std::string& id, const std::string& words) {
    controller.SetQSIContext(id);
    Push(test::Speech(words));
    controller.SetQSIContext("");
  }

  support::Received<QSITranscriptEvent> transcripts;
  // Both callbacks write to one list, because the order between transcripts and drains is part of
  // what is tested.
  support::Received<std::string> reports;  // transcripts and drains
  support::Received<std::string> activity;
  support::Received<std::string> ends;
  // Declared last and so destroyed first: a callback that still runs during its destruction finds
  // the lists alive.
  QSIController controller;
};

class QsiControllerTest : public testing::Test {
 protected:
  QsiControllerTest() {
    config_.logs_dir = logs_.path();
    config_.stt_model_path = test::TestModel("call/STT1.0.ONNX.hdf5");
    config_.pii_model_path = test::TestModel("call/PII1.0.ONNX.hdf5");
    config_.eoc_model_path = test::TestModel("call/EOC1.0.ONNX.hdf5");
  }

  void Initialize() { controller_.Initialize(config_); }

  SharedModel<nn::ISTT> Stt() const {
    // Uses the paths and keys of config_ as they are at this moment, so a test that changes them
    // has to do so before it asks for the model.
    return ModelManager<nn::ISTT>::Of(config_.stt_model_path,
                                      {config_.stt_key, config_.pnc_key, config_.itn_key});
  }

  // These take the place of the file's model for all controllers that are initialized later.
  void ServeStt(std::function<nn::Result<std::string>(const std::vector<float>&)> transcribe) {
    // The earlier fake is let go before the next one is put in place; a plain assignment would
    // keep the old one held until the new one exists.
    stt_.reset();
    stt_ = support::Hold(support::FakeStt(std::move(transcribe)), Stt());
  }

  // All of it: nothing logs any more afterwards.
  std::string FinalLog() {
    // Pipelines that still run could log after the text was read, so they are ended first. A check
    // that something is missing from the log depends on this.
    controller_.Deinitialize();
    return log_.Text();
  }

  const support::TemporaryDirectory logs_;
  const support::EngineLog log_;
  QsiRuntimeConfig config_;
  SharedModel<nn::ISTT> stt_;
  // Stands after the log directory, the log and the held model, so the controller is destroyed
  // while these still exist.
  Owner owner_;
  QSIController& controller_ = owner_.controller;
};

// ---- Transcripts -----------------------------------------------------------------------------------------

TEST_F(QsiControllerTest, TranscribesBothDirectionsOfACall) {
  Initialize();
  owner_.Push(test::Speech("please"));  // before the call
  controller_.SetQSIContext("A");
  owner_.Turn("hello", kSpeaker);
  owner_.Push(test::Speech("my name is john"));
  // A device that is neither microphone nor speaker. Its sound must leave no trace, neither a
  // transcript nor activity.
  owner_.Push(test::Speech("please"), static_cast<DeviceType>(2));
  controller_.SetQSIContext("");
  owner_.Push(test::Speech("please"));

  // The two directions may finish in either order, so only the call id is checked here. The drain
  // has to come last.
  EXPECT_THAT(owner_.reports.Await(3),
              ElementsAre(testing::StartsWith("A: "), testing::StartsWith("A: "), "A drained"));
  std::map<std::string, QSITranscriptEvent> by_direction;
  for (const QSITranscriptEvent& event : owner_.transcripts.All()) {
    // The index counts across both directions. The map is empty at the first event and has one
    // entry at the second, so 0 and 1 are expected in the order of arrival.
    EXPECT_EQ(event.utterance_idx, by_direction.size());
    EXPECT_LT(event.start_time, event.end_time);
    by_direction[event.direction] = event;
  }
  EXPECT_EQ(by_direction["inbound"].text, "hello");
  EXPECT_EQ(by_direction["outbound"].text, "my name is [NAME]");
  EXPECT_EQ(by_direction["outbound"].unredacted_text, "my name is john");
  // Turn() has waited for the inbound end before the microphone got its words, which makes this
  // order certain. The sound before and after the call adds no entries.
  EXPECT_THAT(owner_.activity.All(),
              ElementsAre("inbound start 'A'", "inbound end 'A'", "outbound start 'A'", "outbound end 'A'"));

  const Clock::time_point start = Clock::now();
  const std::string log = FinalLog();
  EXPECT_LT(Clock::now() - start, 30s);  // half of the time-out
  // What was said must not get into the log, neither redacted nor plain.
  EXPECT_THAT(log, Not(testing::ContainsRegex("john|hello|name is|timeout")));
}

TEST_F(QsiControllerTest, ConvertsTheSoundForModelsOfOtherRates) {
  config_.stt_model_path = test::TestModel("stt_at_8khz.hdf5");
  Initialize();
  controller_.SetQSIContext("A");
  std::vector<float> stereo;
  // The sound is on one channel at double strength, so the mean of both channels is the original:
  // a sample of 0.25 becomes the pair 0.5 and 0, whose mean is 0.25.
  for (const float sample : test::Speech("hello hello", 48000)) stereo.insert(stereo.end(), {2 * sample, 0});
  // The length is given in frames, not in floats: two floats make one stereo frame.
  controller_.PushAudio(kMicrophone, stereo.data(), stereo.size() / 2, 48000, 2);
  controller_.SetQSIContext("");
  EXPECT_THAT(owner_.reports.Await(2), ElementsAre("A: hello hello", "A drained"));
  EXPECT_THAT(FinalLog(), HasSubstr("vad_rate=16000 stt_rate=8000 post_vad_resampler=true"));
}

TEST_F(QsiControllerTest, HidesOnlyTheTurnAtWhichTheModelFails) {
  Initialize();
  controller_.SetQSIContext("A");
  for (const char* word : {"john", "boom", "smith"}) owner_.Turn(word);
  controller_.SetQSIContext("");
  // A turn that could not be redacted is hidden as a whole, and the names before and after it are
  // still replaced one by one.
  EXPECT_THAT(owner_.reports.Await(4), ElementsAre("A: [NAME]", "A: [REDACTED]", "A: [NAME]", "A drained"));
  EXPECT_EQ(owner_.transcripts.All().at(1).unredacted_text, "boom");
}

TEST_F(QsiControllerTest, GivesTranscriptsAsTheyAreWithoutAPiiFile) {
  config_.pii_model_path = "not there";
  Initialize();
  EXPECT_FALSE(controller_.HasPiiContext());
  owner_.Call("A", "john");
  EXPECT_THAT(owner_.reports.Await(2), ElementsAre("A: john", "A drained"));
  // Left empty when nothing was redacted. ToTextFrame relies on this and then takes `text` as the
  // plain words.
  EXPECT_EQ(owner_.transcripts.All().at(0).unredacted_text, "");
}

TEST_F(QsiControllerTest, TellsOnceOfSoundThatCameTooFast) {
  Initialize();
  controller_.SetQSIContext("A");
  // Three pushes of 40'000 samples are 120'000 samples, which at 16 samples per millisecond make
  // the 7500 ms in the warning.
  for (int i = 0; i < 3; ++i) owner_.Push(std::vector<float>(40'000));
  controller_.SetQSIContext("");
  // A second call with little sound gives the controller an occasion to repeat the warning, which
  // it must not take.
  owner_.Call("B", "yes");
  const std::string log = FinalLog();
  EXPECT_THAT(log, HasSubstr("warning: QSIController::Flush 7500 ms"));
  EXPECT_THAT(log, Not(testing::ContainsRegex("are lost.*are lost")));
}

TEST_F(QsiControllerTest, OnlyNoticesSpeechInListenMode) {
  controller_.EnterVadListenMode();  // too early
  // The fake numbers its requests. That the later call gets "segment 1" proves that the turn in
  // listen mode never reached the model.
  ServeStt([asked = 0](const auto&) mutable { return fmt::format("segment {}", ++asked); });
  Initialize();
  controller_.EnterVadListenMode();
  owner_.Turn("hello", kSpeaker);
  controller_.SetQSIContext("");
  owner_.Call("A", "yes");
  // Leaving listen mode reports no drain, since there was no call to drain.
  EXPECT_THAT(owner_.reports.Await(2), ElementsAre("A: segment 1", "A drained"));
  EXPECT_THAT(owner_.activity.All(),
              ElementsAre("inbound start ''", "inbound end ''", "outbound start 'A'", "outbound end 'A'"));
}

// ---- Ends of calls ---------------------------------------------------------------------------------------

TEST_F(QsiControllerTest, KeepsTheWordsOfCallsApartThatFollowAtOnce) {
  Initialize();
  owner_.Call("A", "my name is john");
  owner_.Call("B", "hello");
  controller_.SetQSIContext("");
  owner_.Call("C", "no");  // the callback throws
  // The same id again directly after the exception: the throw must cost neither this call nor its
  // words.
  owner_.Call("C", "yes");
  controller_.Stop();
  // Read without waiting, so Stop() has to have delivered every transcript before it returns.
  std::vector<std::string> reports = owner_.reports.All();
  std::erase_if(reports, [](const std::string& report) { return report.ends_with("drained"); });
  EXPECT_THAT(reports, ElementsAre("A: my name is [NAME]", "B: hello", "C: no", "C: yes"));
  EXPECT_THAT(FinalLog(), Not(HasSubstr("timeout")));
}

TEST_F(QsiControllerTest, ReportsADrainAfterTheLastTranscriptOfASlowModel) {
  // Held before Initialize() so that the controller picks it up, and kept in a local variable so
  // that it stays in place for the whole test.
  const auto slow =
      support::Hold(support::FakePii([](const std::string& text) {
                      std::this_thread::sleep_for(20ms);
                      return text;
                    }),
                    ModelManager<nn::IPIIRedaction>::Of(config_.pii_model_path, {config_.pii_key}));
  Initialize();
  std::vector<std::string> expected;
  for (int call = 0; call < 10; ++call) {
    const std::string id = std::to_string(call);
    controller_.SetQSIContext(id);
    owner_.Turn("hello");
    owner_.Push(test::Speech("thank you"));
    controller_.SetQSIContext("");
    expected.insert(expected.end(), {id + ": hello", id + ": thank you", id + " drained"});
    // Waits for the call's three reports, its drain included, before the next call begins. After
    // the first call 3 are expected, after the tenth 30.
    owner_.reports.Await(expected.size());
  }
  EXPECT_EQ(owner_.reports.All(), expected);
}

TEST_F(QsiControllerTest, ResetsAfterATimeOutOnlyWithoutANewCall) {
  // The order of the two cases matters, because the log is searched at the end for the skipped
  // reset first and the reset second.
  for (const bool new_call : {true, false}) {
    // Declared before the owner, so it outlives the controller whose model may be waiting for it.
    support::Event go_on;
    ServeStt([&, asked = 0](const auto&) mutable {
      go_on.wait();
      // There are three requests: the two turns of A and the one of B. Only the second gets no
      // words, which leaves one "late" for each call.
      return std::string(++asked == 2 ? "" : "late");
    });
    // With the model blocked, the drain can only time out. Two seconds leave room to begin B
    // before that happens; one millisecond lets it happen while there is no call.
    Owner owner({.drain = new_call ? 2000ms : 1ms});
    owner.controller.Initialize(config_);
    owner.controller.SetQSIContext("A");
    // A reset may overtake the end of the last turn, and so that one has no words.
    owner.Turn("hello");
    owner.Turn("hello");
    owner.controller.SetQSIContext("");
    if (new_call) owner.controller.SetQSIContext("B");
    EXPECT_THAT(owner.reports.Await(1), ElementsAre("A drained"));
    go_on.set();

    if (!new_call) owner.controller.SetQSIContext("B");
    owner.Push(test::Speech("yes"));
    // B is still open, so its turn is ended by a flush. That is also why no "B drained" is
    // expected.
    owner.controller.Flush();
    EXPECT_TRUE(owner.controller.WaitForDrain(60s));
    EXPECT_THAT(owner.reports.All(), ElementsAre("A drained", "A: late", "B: late"));
  }
  EXPECT_THAT(FinalLog(),
              testing::ContainsRegex("new call active -- skipping reset.*'A', resetting pipelines"));
}

TEST_F(QsiControllerTest, ClearsWhatIsLeftOfTheCallBeforeUnlessItHasTheSameId) {
  // Of two turns of ten words the first leaves at once, and the second is held.
  ServeStt([](const auto&) { return std::string("a b c d e f g h i j"); });
  for (const std::string second_call : {"A", "B"}) {
    support::Received<std::string> texts;
    // An hour of hold means that waiting alone can't release the second turn within the test.
    QSIController controller([&](const auto& event) { texts.Add(event.text); }, nullptr, nullptr, nullptr,
                             {.hold = 1h});
    controller.Initialize(config_);
    const std::vector<float> speech = test::Speech("hello");
    for (int turn = 0; turn < 2; ++turn) {
      controller.SetQSIContext("A");
      controller.PushAudio(kMicrophone, speech.data(), speech.size(), 16000, 1);
      controller.SetQSIContext("");
    }
    // Makes sure that the first turn has left before the next call begins, so that only the held
    // one is at stake.
    texts.Await(1);
    controller.SetQSIContext(second_call);
    controller.SetQSIContext("");
    EXPECT_TRUE(controller.WaitForDrain(10s));
    // With the same id the held turn still comes out, which makes 2 texts. With another id it is
    // cleared, which leaves 1.
    EXPECT_EQ(texts.All().size(), second_call == "A" ? 2 : 1);
  }
}

TEST_F(QsiControllerTest, ForgetsTheCallOfADirectionThatIsReset) {
  Initialize();
  controller_.SetQSIContext("A");
  owner_.Push(test::Speech("john"));
  // The turn must be open in the pipeline before the reset, or the reset would have nothing to
  // discard.
  owner_.activity.Await(1);
  controller_.ResetPipeline(kMicrophone);
  controller_.ResetPipeline(static_cast<DeviceType>(2));
  // The call is still open, but this direction has lost it, so "smith" must not appear. The
  // speaker's direction keeps its call.
  owner_.Push(test::Speech("smith"));
  owner_.Push(test::Speech("hello"), kSpeaker);
  controller_.SetQSIContext("");
  EXPECT_THAT(owner_.reports.Await(2), ElementsAre("A: hello", "A drained"));
}

// ---- Words that end a call -------------------------------------------------------------------------------

TEST_F(QsiControllerTest, ConfirmsTheEndOfACallAfterAFarewell) {
  // The shortest delay, so that the real model's verdict is confirmed almost at once.
  config_.eoc_end_delay_ms = 1;
  Initialize();
  controller_.SetQSIContext("A");
  owner_.Turn("goodbye");
  EXPECT_THAT(owner_.ends.Await(1), ElementsAre("A"));
}

class EndOfCallTest : public QsiControllerTest {
 protected:
  // Takes the word "goodbye" for the end, and tells how long the history was.
  struct Model : support::FakeModel<nn::IEOC> {
    explicit Model(support::Received<std::size_t>& histories) : histories(histories) {}
    nn::Result<nn::EOCScore> Score(const std::vector<nn::EOCUtterance>& past, const nn::EOCUtterance& current,
                                   const std::vector<nn::EOCUtterance>&) override {
      // Recorded before the verdict is returned. A test that has awaited this entry therefore
      // knows that the model was asked, not yet that the controller has acted on the answer.
      histories.Add(past.size());
      return nn::EOCScore{1, current.text == "goodbye"};
    }
    support::Received<std::size_t>& histories;
  };

  EndOfCallTest() {
    // One hour in milliseconds: a proposed end stays pending for the whole test unless something
    // withdraws it. The fake is already in place, since members are initialized before this body
    // runs.
    config_.eoc_end_delay_ms = 3'600'000;
    Initialize();
    controller_.SetQSIContext("A");
  }
  // The histories and the model are destroyed before the base class and its controller, so the
  // pipelines have to end here, while the fake can still write to its list.
  ~EndOfCallTest() override { controller_.Deinitialize(); }

  // The agent's next turn is judged only when the farewell has been dealt with.
  void ProposeEnd() {
    const std::size_t before = histories_.All().size();
    owner_.Turn("goodbye");
    owner_.Turn("yes");
    histories_.Await(before + 2);
  }

  // Has to come before the model, which is built with a reference to it.
  support::Received<std::size_t> histories_;
  const SharedModel<nn::IEOC> model_ =
      support::Hold<nn::IEOC>(std::make_unique<Model>(histories_),
                              ModelManager<nn::IEOC>::Of(config_.eoc_model_path, {config_.eoc_key}));
};

TEST_F(EndOfCallTest, IsWithdrawnByTheFarEndAndByTheEndItself) {
  ProposeEnd();
  owner_.Turn("hello", kSpeaker);
  // Without this wait, ProposeEnd() could count 2 entries and take "hello" and "goodbye" for the
  // two it awaits, before "yes" was judged.
  histories_.Await(3);
  ProposeEnd();
  controller_.SetQSIContext("");
  EXPECT_THAT(FinalLog(),
              testing::ContainsRegex("pending end call_id='A' kind=CleanEoc.*"
                                     "cancelled pending end call_id='A' reason=inbound_vad_start.*"
                                     "cancelled pending end call_id='A' reason=call_ended"));
}

TEST_F(EndOfCallTest, IsNotProposedByLastWordsWhichAreThenForgotten) {
  // No silence follows, so the farewell is completed and judged only through the end of the call.
  owner_.Push(test::Speech("goodbye"));
  controller_.SetQSIContext("");
  histories_.Await(1);
  owner_.Call("B", "yes");
  histories_.Await(2);
  controller_.SetQSIContext("A");
  owner_.Turn("yes");
  // The third 0 is the second call named A: the "goodbye" of the first one is no longer in its
  // history.
  EXPECT_THAT(histories_.Await(3), ElementsAre(0, 0, 0));
  const std::string log = FinalLog();
  EXPECT_THAT(log, HasSubstr("OnEocCandidate call_id:'A' kind=2 rule='eoc_model'"));
  // The candidate was reported, but an end that has already come must not be proposed.
  EXPECT_THAT(log, Not(HasSubstr("pending end")));
}

// Only its end forgets a single call. One that had none must not stay in memory either.
TEST_F(EndOfCallTest, ForgetsAllEarlierCallsWhenOneBegins) {
  owner_.Turn("hello");
  owner_.Turn("hello");
  histories_.Await(2);
  Stt()->Execute([&](nn::ISTT&) {
    owner_.Turn("yes");
    // Had "yes" been judged before B began, its history would have held both earlier turns. The
    // limit of 1 below rules that out.
    controller_.SetQSIContext("B");
  });
  // The second "hello" may have been remembered after the beginning of B.
  EXPECT_THAT(histories_.Await(3), ElementsAre(0, 1, testing::Le(1)));
}

// ---- The controller's own life ---------------------------------------------------------------------------

TEST_F(QsiControllerTest, LoadsAnewOnlyForOtherModelsAndGoesOnWithTheCall) {
  controller_.Initialize(config_.WithModelPaths(std::nullopt, "", std::nullopt));
  EXPECT_FALSE(controller_.IsInitialized());
  // Given while no models are loaded, and still in force for the sound that comes after
  // Initialize().
  controller_.SetQSIContext("A");
  Initialize();
  owner_.Push(test::Speech("my name"));
  // Another log directory doesn't rebuild the pipelines: "my name" and "is" come out as one turn.
  config_.logs_dir += "/other";
  Initialize();
  owner_.Push(test::Speech("is"));
  // This setting does rebuild them. The open turn is delivered first, and "john" goes to the new
  // pipelines under the same call.
  config_.vad_capture = "st_vad";
  Initialize();
  EXPECT_TRUE(controller_.ActiveConfig().Equals(config_));
  owner_.Push(test::Speech("john"));
  controller_.Deinitialize();
  EXPECT_FALSE(controller_.IsInitialized());
  // Deinitialize() delivers the open turn but doesn't end the call, so no drain has been reported
  // yet.
  EXPECT_THAT(owner_.reports.All(), ElementsAre("A: my name is", "A: [NAME]"));
  // The end of the call is reported even though there are no pipelines left.
  controller_.SetQSIContext("");
  EXPECT_EQ(owner_.reports.Await(3).back(), "A drained");
}

TEST_F(QsiControllerTest, KeepsItsModelsWhateverOtherControllersLoad) {
  Initialize();
  Owner other;
  const std::string damaged = test::TestModel("damaged.hdf5");
  for (const QsiRuntimeConfig& config :
       {config_.WithModelPaths("not there", {}, {}), config_.WithModelPaths({}, damaged, {}),
        config_.WithModelPaths({}, {}, damaged)}) {
    EXPECT_THROW(other.controller.Initialize(config), nn::Exception);
    EXPECT_FALSE(other.controller.IsInitialized());
  }
  other.controller.Initialize(config_);
  // Loading other models into a controller that already runs must not change what the first
  // controller uses: below, "john" is hidden there and plain here.
  other.controller.Initialize(config_.WithModelPaths(test::TestModel("stt_at_8khz.hdf5"),
                                                     test::TestModel("pii_without_names.hdf5"), {}));
  owner_.Call("A", "john");
  other.Call("B", "john");
  EXPECT_THAT(owner_.reports.Await(2), ElementsAre("A: [NAME]", "A drained"));
  EXPECT_THAT(other.reports.Await(2), ElementsAre(testing::EndsWith("john"), "B drained"));
}

TEST_F(QsiControllerTest, LetsGoOfModelsThatNobodyUses) {
  Initialize();
  // The temporary owner is gone after this statement, so from here on only the controllers keep
  // the model alive.
  const std::weak_ptr stt = Stt();
  Owner other;
  other.controller.Initialize(config_);
  controller_.Deinitialize();
  EXPECT_FALSE(stt.expired());
  other.controller.Deinitialize();
  EXPECT_TRUE(stt.expired());
}

TEST_F(QsiControllerTest, WaitsForNothingButTheRunningModelOnceAbandoned) {
  support::Event busy, go_on;
  std::atomic<int> transcribed = 0;
  ServeStt([&](const auto&) {
    ++transcribed;
    busy.set();
    go_on.wait();
    return std::string("late");
  });
  Initialize();
  controller_.SetQSIContext("A");
  // The model blocks in the first turn, and the other nine pile up behind it.
  for (int turn = 0; turn < 10; ++turn) owner_.Turn("hello");
  controller_.SetQSIContext("");
  ASSERT_TRUE(busy.wait());

  const Clock::time_point start = Clock::now();
  controller_.Abandon();
  // Returns false at once instead of waiting for the 60 seconds.
  EXPECT_FALSE(controller_.WaitForDrain(60s));
  // Has to come before Deinitialize(), which waits for the running model call.
  go_on.set();
  controller_.Deinitialize();
  EXPECT_LT(Clock::now() - start, 30s);  // half of the time-outs
  // The nine waiting turns were dropped without being transcribed, and the result of the running
  // one was not reported.
  EXPECT_EQ(transcribed, 1);
  EXPECT_THAT(owner_.reports.All(), IsEmpty());
  // Being abandoned is final: the controller can't be brought back to work.
  Initialize();
  EXPECT_FALSE(controller_.IsInitialized());
}

// This one is for the sanitizers.
TEST_F(QsiControllerTest, TakesSoundAndCallsWhileItsPipelinesComeAndGo) {
  // Times of zero or one millisecond make the timed steps meet the other threads as often as
  // possible.
  Owner owner({.drain = 1ms, .hold = 0ms, .quiet = 0ms, .tick = 1ms});
  // Declared after the owner, so the thread is stopped and joined before the controller is
  // destroyed. Each push is 480 samples, or 10 ms.
  const std::jthread audio([&](const std::stop_token& stop) {
    const std::vector<float> speech = test::Speech("hello", 48000);
    while (!stop.stop_requested()) {
      for (const DeviceType device : {kMicrophone, kSpeaker})
        owner.controller.PushAudio(device, speech.data(), 480, 48000, 1);
      std::this_thread::sleep_for(100us);
    }
  });
  auto lives = std::async(std::launch::async, [&] {
    for (int life = 0; life < 3; ++life) {
      owner.controller.Initialize(config_);
      // Twenty more events show that sound really went through the pipelines in this life before
      // they are taken away.
      owner.activity.Await(owner.activity.All().size() + 20);
      owner.controller.Deinitialize();
    }
  });
  std::size_t calls = 0;
  // The waiting time also sets the pace: about every 2 ms the call is ended, listen mode entered,
  // a direction reset and a new call begun.
  while (lives.wait_for(2ms) != std::future_status::ready) {
    owner.controller.SetQSIContext("");
    owner.controller.EnterVadListenMode();
    owner.controller.ResetPipeline(kSpeaker);
    owner.controller.SetQSIContext(std::to_string(++calls));
  }
  owner.controller.SetQSIContext("");
  // Many drains may come before, so this looks for that of the last call, which must arrive
  // although the pipelines are gone.
  EXPECT_TRUE(owner.reports.AwaitValue(std::to_string(calls) + " drained"));
}

}  // namespace
}  // namespace talvo
