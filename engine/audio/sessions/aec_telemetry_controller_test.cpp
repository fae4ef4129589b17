// What the services hear of an engagement, by the way in which it ends.
#include "audio/sessions/aec_telemetry_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <nlohmann/json.hpp>

#include "support/event.h"
#include "support/running_dispatcher.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using Controller = AecTelemetryController;
using nlohmann::json;

// Each Case describes one way for an engagement to end, and what the activity query answers
// meanwhile. Play runs it against a fresh controller on its own dispatcher and returns the JSON
// that was sent. The test compares this with an engagement event, followed by a disengagement if
// the case lists reasons, in the order reason, failureSubReason, deviceRoleChanged.
struct Case {
  std::string what;
  std::function<void(Controller&)> end;
  bool mic_active = false;
  bool speaker_active = false;
  std::vector<std::string> reasons;  // the three texts of the disengagement; none when there is none
};

// Engages, ends as told, and gives all that was sent.
std::vector<json> Play(const Case& played) {
  std::vector<json> sent;
  // The last byte is not valid UTF-8. The event must still parse, with U+FFFD in its place.
  std::string headset = "Head\xff";
  RunningDispatcher dispatcher;
  Controller controller(
      dispatcher, 0ms,
      {.send = [&](const std::string& text) { sent.push_back(json::parse(text)); },
       .snapshot =
           [&] {
             // The first snapshot gets the original name and later ones "Other", so a
             // disengagement that took a new snapshot would not match.
             return AecDeviceSnapshot{"Mic", "Speaker", std::exchange(headset, "Other"), "Ear"};
           },
       .is_device_active = [&](bool is_mic) { return is_mic ? played.mic_active : played.speaker_active; }});
  support::Event settled;
  dispatcher.Post([&] {
    // Nothing is engaged yet, so this must send nothing.
    controller.OnCallEnded();
    controller.OnEngagementChanged(true);
    played.end(controller);
    // Posted behind whatever the case itself has posted, such as the failures. The timer of 1 ms
    // then falls due after the check, whose delay is 0 ms.
    dispatcher.Post([&] { dispatcher.DispatchAfter(1ms, [&] { settled.set(); }); });
  });
  EXPECT_TRUE(settled.wait());
  // Once the loop has ended nothing can add to the list, and the controller may be destroyed.
  dispatcher.End();
  return sent;
}

TEST(AecTelemetryController, TellsOnceOfAnEngagementAndOnceOfItsEnd) {
  const auto drop = [](Controller& controller) { controller.OnEngagementChanged(false); };
  const auto drop_for_a_moment = [&](Controller& controller) {
    drop(controller);
    controller.OnEngagementChanged(true);
  };
  const auto end_twice = [&](Controller& controller) {
    // Leaves a check pending that would report "device_misconfiguration", as both directions are
    // active in this case. The end of the call must win over it.
    drop(controller);
    controller.OnCallEnded();
    controller.OnCallEnded();
  };
  const auto fail_twice = [](Controller& controller) {
    controller.OnHardFailure("no memory");
    // Finds the engagement already ended by the first failure, so its text must not appear.
    controller.OnHardFailure("again");
  };
  const Case cases[] = {
      {"all quiet", drop, false, false, {"call_ended", "", ""}},
      {"other speaker", drop, true, false, {"device_misconfiguration", "", "speaker"}},
      {"other microphone", drop, false, true, {"device_misconfiguration", "", "mic"}},
      {"two programs", drop, true, true, {"device_misconfiguration", "", ""}},
      {"back in time", drop_for_a_moment},
      {"end of the call", end_twice, true, true, {"call_ended", "", ""}},
      {"failure", fail_twice, true, true, {"failure", "no memory", ""}},
  };
  for (const Case& played : cases) {
    json properties = {
        {"mic", "Mic"}, {"speaker", "Speaker"}, {"physicalMic", "Head\uFFFD"}, {"physicalSpeaker", "Ear"}};
    std::vector<json> expected;
    expected.push_back({{"name", "AecCallEngaged"}, {"properties", properties}});
    if (!played.reasons.empty()) {
      properties["reason"] = played.reasons[0];
      properties["failureSubReason"] = played.reasons[1];
      properties["deviceRoleChanged"] = played.reasons[2];
      expected.push_back({{"name", "AecCallDisengaged"}, {"properties", properties}});
    }
    EXPECT_EQ(Play(played), expected) << played.what;
  }
}

}  // namespace
}  // namespace talvo
