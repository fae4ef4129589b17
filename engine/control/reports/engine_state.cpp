// Each record lists its members in the order of their keys.
#include "control/reports/engine_state.h"

#include <fmt/format.h>

#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "common/json_text.h"

namespace talvo {
namespace {

// A value as JSON, or nothing for a member that is left out.
using Value = std::optional<std::string>;

// Keys are written as they stand, and values must already be JSON. The order is the caller's, as
// nothing is sorted here. A member without a value loses its key too: "a" with 1 and "b" with
// nothing give {"a":1}, and no values at all give {}.
std::string Object(std::initializer_list<std::pair<std::string_view, Value>> members) {
  std::vector<std::string> written;
  for (const auto& [key, value] : members) {
    if (value) written.push_back(fmt::format(R"("{}":{})", key, *value));
  }
  // In the format text a doubled brace stands for one literal brace, and the pair in the middle is
  // the place of the members.
  return fmt::format("{{{}}}", fmt::join(written, ","));
}

// A string literal would convert to bool and end up here, so text has to go through Quoted
// instead.
Value Json(bool flag) {
  return flag ? "true" : "false";
}

Value Json(const engine_state::StatusState& status) {
  // An empty model version is still written, whereas an empty reason takes its key with it.
  return Object({{"modelInUse", Quoted(status.modelInUse)},
                 {"reason", status.reason.empty() ? Value() : Quoted(status.reason)},
                 {"state", Json(status.state)}});
}

Value Json(const engine_state::LanguageState& languages) {
  return Object({{"source", Quoted(languages.source)}, {"target", Quoted(languages.target)}});
}

// All four keys are written, even for empty texts such as a serial number that nobody filled in.
Value Json(const engine_state::DeviceInfo& device) {
  return Object({{"connectionType", Quoted(device.connectionType)},
                 {"name", Quoted(device.name)},
                 {"serialNumber", Quoted(device.serialNumber)},
                 {"vendor", Quoted(device.vendor)}});
}

// The template below finds only the overloads declared above it: lookup by argument searches the
// records' own namespace, engine_state, and not this one. This overload uses the template in turn,
// so it is declared here and defined after it.
Value Json(const engine_state::HardwareState& hardware);

template <typename Record>
Value Json(const std::optional<Record>& member) {
  // This tests whether the member is present, not what it holds. An optional that holds false is
  // written as false, and only an empty one is left out, which is what makes a report partial.
  return member ? Json(*member) : Value();
}

Value Json(const engine_state::HardwareState& hardware) {
  // A report on one direction fills one of the two, so the other device's key is missing rather
  // than null.
  return Object({{"headset", Json(hardware.headset)}, {"mic", Json(hardware.mic)}});
}

Value Json(const engine_state::EngineStateData& data) {
  // The keys ascend here, unlike the members in the struct. A new member has to be put in at its
  // sorted place, because Object keeps this order.
  return Object({{"atEnabledStatus", Json(data.atEnabledStatus)},
                 {"atEngagedStatus", Json(data.atEngagedStatus)},
                 {"hardwareState", Json(data.hardwareState)},
                 {"inboundAtEnabledStatus", Json(data.inboundAtEnabledStatus)},
                 {"inboundAtEngagedStatus", Json(data.inboundAtEngagedStatus)},
                 {"inboundLtEnabledStatus", Json(data.inboundLtEnabledStatus)},
                 {"inboundLtEngagedStatus", Json(data.inboundLtEngagedStatus)},
                 {"inboundLtLanguages", Json(data.inboundLtLanguages)},
                 {"inboundNcEnabledStatus", Json(data.inboundNcEnabledStatus)},
                 {"inboundNcEngagedStatus", Json(data.inboundNcEngagedStatus)},
                 {"inboundSeEnabledStatus", Json(data.inboundSeEnabledStatus)},
                 {"inboundSeEngagedStatus", Json(data.inboundSeEngagedStatus)},
                 {"ltEnabledStatus", Json(data.ltEnabledStatus)},
                 {"ltEngagedStatus", Json(data.ltEngagedStatus)},
                 {"ltLanguages", Json(data.ltLanguages)},
                 {"micEngagedStatus", Json(data.micEngagedStatus)},
                 {"ncEnabledStatus", Json(data.ncEnabledStatus)},
                 {"ncEngagedStatus", Json(data.ncEngagedStatus)},
                 {"seEnabledStatus", Json(data.seEnabledStatus)},
                 {"seEngagedStatus", Json(data.seEngagedStatus)},
                 {"speakerEngagedStatus", Json(data.speakerEngagedStatus)}});
}

}  // namespace

std::string engine_state::to_json(const EngineState& report) {
  // "states" is present even when no member is set; it is then an empty object.
  return Object({{"eventType", Quoted(report.eventType)}, {"states", Json(report.states)}});
}

std::string audio_state::to_json(const AudioMicStateData& states) {
  // These members are plain flags, not optionals, so all five are written each time, false ones
  // included.
  return Object({{"atEngagedStatus", Json(states.atEngagedStatus)},
                 {"ltEngagedStatus", Json(states.ltEngagedStatus)},
                 {"micEngagedStatus", Json(states.micEngagedStatus)},
                 {"ncEngagedStatus", Json(states.ncEngagedStatus)},
                 {"seEngagedStatus", Json(states.seEngagedStatus)}});
}

std::string audio_state::to_json(const AudioSpeakerStateData& states) {
  // As for the microphone, no flag is left out. The "inbound" keys sort before
  // "speakerEngagedStatus", which is why the device's own flag comes last.
  return Object({{"inboundAtEngagedStatus", Json(states.inboundAtEngagedStatus)},
                 {"inboundLtEngagedStatus", Json(states.inboundLtEngagedStatus)},
                 {"inboundNcEngagedStatus", Json(states.inboundNcEngagedStatus)},
                 {"inboundSeEngagedStatus", Json(states.inboundSeEngagedStatus)},
                 {"speakerEngagedStatus", Json(states.speakerEngagedStatus)}});
}

}  // namespace talvo
