// One telemetry event: any of the records of records.h.
//
//   const TelemetryEvent event = CustomEvent{"Ping", {{"from", "A"}}};
//   json::write(event);  // {"Custom":{"name":"Ping","properties":{"from":"A"}}}, as it is stored
//   event.body();        // {"name":"Ping","properties":{"from":"A"}}, as it is sent
//   std::get_if<CustomEvent>(&event.content);
//
// Its debug text holds nothing that was said in a call, and no body of a raw event.
#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "telemetry/events/records.h"

namespace talvo_sdk::telemetry {

struct TelemetryEvent {
  using Content = std::variant<ApplicationStartEvent, ApplicationExitEvent, AgentLoginEvent, AgentLogoutEvent,
                               TalvoEnabledEvent, TalvoEnabledIncomingEvent, TalvoDisabledEvent,
                               TalvoDisabledIncomingEvent, AudioSessionStateChangedEvent,
                               VoicePersonalisationEvent, ScreenLockEvent, ScreenUnlockEvent,
                               FrameDropsDetectedEvent, CustomEvent, TranscriptPublishEvent, RawEvent>;

  TelemetryEvent() = default;
  template <std::convertible_to<Content> Record>
  TelemetryEvent(Record record) : content(std::move(record)) {}

  // The name of its record without "Event": "ScreenLock".
  std::string_view kind() const;

  // The JSON of its record alone. That of a raw event is its text, unchecked.
  std::string body() const;

  Content content;
};

void read_json(const json::Value& in, TelemetryEvent& event);
void write_json(json::Writer& out, const TelemetryEvent& event);
void write_debug(json::DebugText& out, const TelemetryEvent& event);

}  // namespace talvo_sdk::telemetry
