// What the four handlers make of the sessions that the tests play.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fmt/format.h>

#include <chrono>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "audio/sessions/aec_eligibility_tracker.h"
#include "audio/sessions/call_tracker.h"
#include "audio/sessions/stream_pause_handler.h"
#include "support/event.h"
#include "support/running_dispatcher.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using enum AudioDeviceState;
using testing::ElementsAre;
using testing::IsEmpty;

AudioSessionDetails Mic(int process, AudioDeviceState state) {
  return {true, state, process, fmt::format("p{}", process)};
}

AudioSessionDetails Speaker(int process, AudioDeviceState state) {
  return {false, state, process, fmt::format("p{}", process)};
}

class SessionHandlersTest : public testing::Test {
 protected:
  using Told = std::vector<std::string>;

  // Runs the step on the loop, and gives what the callbacks told because of it. Timers run in the order in
  // which they are due, so two rounds without delay come after a debounce and the decision that follows it.
  Told After(const Dispatcher::Function& step) {
    dispatcher_.DispatchWait(step);
    for (int round = 0; round < 2; ++round) Pass(0ms);
    return std::exchange(told_, {});
  }

  Told Play(ISessionEventsHandler& handler, const std::vector<AudioSessionDetails>& burst) {
    return After([&] {
      for (const AudioSessionDetails& report : burst) handler.HandleSessionEvent(report);
    });
  }

  void Pass(std::chrono::milliseconds time) {
    support::Event passed;
    dispatcher_.DispatchAfter(time, [&] { passed.set(); });
    ASSERT_TRUE(passed.wait());
  }

  Told told_;
  RunningDispatcher dispatcher_;
};

TEST_F(SessionHandlersTest, ReportWhenAProcessBeginsAndCeasesToBeActive) {
  ISessionEventsHandler handler(dispatcher_, 0ms, [&](const AudioSessionDetails& changed, std::size_t count) {
    told_.push_back(fmt::format("{} {} {} {}", changed.is_mic ? "mic" : "speaker", changed.process_name,
                                GetEnumName(changed.state), count));
  });
  const struct {
    const char* what;
    std::vector<AudioSessionDetails> burst;
    Told told;
  } steps[] = {
      {"only the last of a burst counts", {Mic(1, Active), Mic(1, Inactive)}, {}},
      {"expired while it waited", {Mic(1, Active), Mic(1, Expired)}, {}},
      {"ignored", {{true, Active, 9, "igel-system-tray"}}, {}},
      {"first session", {Mic(1, Active)}, {"mic p1 Active 1"}},
      {"second session", {Mic(1, Active)}, {}},
      {"one is left", {Mic(1, Inactive)}, {}},
      {"other direction", {Speaker(1, Active)}, {"speaker p1 Active 1"}},
      {"other process", {Mic(2, Active)}, {"mic p2 Active 2"}},
      {"last session", {Mic(1, Inactive)}, {"mic p1 Inactive 1"}},
      {"expired when inactive", {Mic(1, Expired)}, {}},
      {"expired when active", {Mic(2, Expired)}, {"mic p2 Inactive 0"}},
      {"back", {Mic(4, Active)}, {"mic p4 Active 1"}},
      {"and another", {Mic(3, Active)}, {"mic p3 Active 2"}},
  };
  for (const auto& [what, burst, told] : steps) EXPECT_EQ(Play(handler, burst), told) << what;

  const auto clear = [&] {
    handler.HandleSessionEvent(Mic(5, Active));
    handler.Clear();
  };
  EXPECT_THAT(After(clear), ElementsAre("mic p3 Inactive 1", "mic p4 Inactive 0", "speaker p1 Inactive 0"));
}

TEST_F(SessionHandlersTest, PauseADirectionThatStaysQuiet) {
  const auto tell = [&](bool pause, bool is_mic) {
    told_.push_back(fmt::format("{} {}", pause ? "pause" : "resume", is_mic ? "mic" : "speaker"));
  };
  StreamPauseHandler patient(dispatcher_, {.debounce = 0ms, .pause = 1h}, tell);
  EXPECT_THAT(Play(patient, {Mic(1, Active)}), ElementsAre("resume mic"));
  EXPECT_THAT(Play(patient, {Mic(1, Inactive)}), IsEmpty());

  StreamPauseHandler hasty(dispatcher_, {.debounce = 0ms, .pause = 0ms}, tell);
  Play(hasty, {Mic(1, Active), Mic(2, Active), Speaker(1, Active)});
  EXPECT_THAT(Play(hasty, {Speaker(1, Expired), Mic(1, Expired)}),
              ElementsAre("pause speaker", "resume mic"));
  Play(hasty, {Mic(1, Active)});
  EXPECT_THAT(Play(hasty, {Mic(1, Expired), Mic(2, Expired)}), ElementsAre("pause mic"))
      << "the later decision replaces the earlier";
}

TEST_F(SessionHandlersTest, TrackCalls) {
  std::map<std::string, std::size_t> numbers = {{"", 0}};  // of the calls, by id and start
  CallTracker calls(dispatcher_, 0ms, [&](const CallTrackEventData& call) {
    const std::size_t number = numbers.emplace(call.call_id + call.start_time, numbers.size()).first->second;
    told_.push_back(fmt::format("{}{}: {}", number, call.end_time.empty() ? "" : " ended",
                                fmt::join(call.process_names, " ")));
  });
  const auto enable = [&] { calls.SetCallTrackingEnabled(true); };
  const auto speech = [&] { calls.OnVadStartDetected(); };
  const auto hang_up = [&] { calls.ForceEndCall(); };

  EXPECT_THAT(Play(calls, {Mic(2, Active)}), ElementsAre("0: p2"));
  EXPECT_THAT(After(speech), IsEmpty());
  EXPECT_THAT(After(enable), ElementsAre("1: p2"));
  EXPECT_THAT(After(enable), IsEmpty());
  EXPECT_THAT(After(speech), IsEmpty());
  EXPECT_THAT(Play(calls, {Mic(1, Active), Speaker(3, Active)}), ElementsAre("1: p1 p2"));
  EXPECT_THAT(Play(calls, {Mic(2, Inactive)}), ElementsAre("1: p1"));
  EXPECT_THAT(After(hang_up), ElementsAre("1 ended: p1"));
  EXPECT_THAT(After(hang_up), IsEmpty());
  EXPECT_THAT(After(speech), ElementsAre("2: p1"));
  EXPECT_THAT(Play(calls, {Mic(1, Inactive)}), ElementsAre("2 ended: "));
  EXPECT_THAT(After(speech), IsEmpty());
  EXPECT_THAT(Play(calls, {Mic(1, Active)}), ElementsAre("3: p1"));
  EXPECT_THAT(After([&] { calls.SetCallTrackingEnabled(false); }), ElementsAre("3 ended: p1"));
}

TEST_F(SessionHandlersTest, AllowEchoCancellationWhileOneProcessHasBothDirections) {
  AecEligibilityTracker echo(dispatcher_, 0ms);
  const auto listen = [&] {
    echo.SetEligibilityNotify([&](bool eligible) { told_.emplace_back(eligible ? "on" : "off"); });
  };
  EXPECT_THAT(After(listen), ElementsAre("off"));
  EXPECT_THAT(Play(echo, {Mic(1, Active), Speaker(2, Active)}), IsEmpty());
  EXPECT_THAT(Play(echo, {Speaker(1, Active)}), ElementsAre("on"));
  EXPECT_THAT(Play(echo, {Speaker(2, Inactive)}), IsEmpty());
  EXPECT_THAT(Play(echo, {Speaker(1, Inactive)}), ElementsAre("off"));
}

}  // namespace
}  // namespace talvo
