// The stored form of an event: an object whose one key names the kind.
#include "telemetry/events/event.h"

#include <cstddef>

#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

using Content = TelemetryEvent::Content;

// Numbered as in Content. Stored rows hold these names, so they stay when a record gets another.
constexpr json::EnumName kKinds[] = {
    {0, "ApplicationStart"},
    {1, "ApplicationExit"},
    {2, "AgentLogin"},
    {3, "AgentLogout"},
    {4, "TalvoEnabled"},
    {5, "TalvoEnabledIncoming"},
    {6, "TalvoDisabled"},
    {7, "TalvoDisabledIncoming"},
    {8, "AudioSessionStateChanged"},
    {9, "VoicePersonalisation"},
    {10, "ScreenLock"},
    {11, "ScreenUnlock"},
    {12, "FrameDropsDetected"},
    {13, "Custom"},
    {14, "TranscriptPublish"},
    {15, "Raw"},
};
static_assert(std::size(kKinds) == std::variant_size_v<Content>);

template <std::size_t... kIndex>
void read_record(const json::Value& in, std::size_t kind, Content& content, std::index_sequence<kIndex...>) {
  ((kind == kIndex ? read_json(in, content.emplace<kIndex>()) : void()), ...);
}

}  // namespace

std::string_view TelemetryEvent::kind() const {
  return kKinds[content.index()].text;
}

std::string TelemetryEvent::body() const {
  if (const auto* raw = std::get_if<RawEvent>(&content)) return raw->json_data;
  return json::write(content);
}

void read_json(const json::Value& in, TelemetryEvent& event) {
  const auto members = in.members();
  if (members.size() != 1) return in.fail("expected an object with one key, the kind of the event");
  const json::Value record = *members.begin();
  const int kind = json::enum_value(record, record.key(), kKinds);
  read_record(record, static_cast<std::size_t>(kind), event.content,
              std::make_index_sequence<std::size(kKinds)>());
}

void write_json(json::Writer& out, const TelemetryEvent& event) {
  out.begin_object();
  out.member(event.kind(), event.content);
  out.end_object();
}

void write_debug(json::DebugText& out, const TelemetryEvent& event) {
  out.text.append(event.kind()).append("(");
  json::write_debug(out, event.content);
  out.text += ")";
}

}  // namespace talvo_sdk::telemetry
