// The services know a product in a direction as a flow.
#include "control/reports/model_events.h"

#include <fmt/format.h>

#include <string_view>

#include "common/direction.h"
#include "common/json_text.h"

namespace talvo::telemetry_helpers {
namespace {

// Microphone flows end in "_OUT" and speaker flows in "_IN". The views point to literals, so they
// stay valid after the return.
std::string_view Flow(ModelType type, DeviceType side) {
  switch (type) {
    case ModelType::NoiseCancellation:
      return IsMic(side) ? "NC_OUT" : "NC_IN";
    case ModelType::SpeechEnhancement:
      return IsMic(side) ? "SE_OUT" : "SE_IN";
    case ModelType::AccentTranslation:
      // Accent translation has one flow for both directions, so the event doesn't tell which side
      // it was.
      return "AT";
    default:
      // Language translation, among others, ends here.
      return "Unknown";
  }
}

// Gives members without the braces around them, so that each caller can put them into its own
// object. Both keys are written whichever direction changed. Quoted brings its own quotation
// marks, hence none around those two places.
std::string KeyMembers(DeviceType side, const std::string& outbound_key, const std::string& inbound_key) {
  return fmt::format(R"("change":"{}","outboundKey":{},"inboundKey":{})", DirectionName(side),
                     Quoted(outbound_key), Quoted(inbound_key));
}

}  // namespace

std::string BuildModelSwitchEventPropsJson(ModelType type, DeviceType side, const std::string& file_name) {
  // Noise cancellation on the microphone with the file "a.hdf5" gives
  // {"Flow":"NC_OUT","FileName":"a.hdf5"}.
  return fmt::format(R"({{"Flow":"{}","FileName":{}}})", Flow(type, side), Quoted(file_name));
}

std::string BuildModelLoadFailedEventPropsJson(ModelType type, DeviceType side,
                                               const std::string& file_name) {
  // The properties equal those of a switch, so the text alone doesn't tell a failure from a
  // success.
  return BuildModelSwitchEventPropsJson(type, side, file_name);
}

std::string BuildSEKeyChangeEventPropsJson(DeviceType side, const std::string& outbound_key,
                                           const std::string& inbound_key) {
  return fmt::format("{{{}}}", KeyMembers(side, outbound_key, inbound_key));
}

std::string BuildModelKeyChangeEventPropsJson(ModelType type, DeviceType side,
                                              const std::string& outbound_key,
                                              const std::string& inbound_key) {
  // The type is set in front of the same members that the event for speech enhancement has.
  return fmt::format(R"({{"modelType":"{}",{}}})", GetEnumName(type),
                     KeyMembers(side, outbound_key, inbound_key));
}

}  // namespace talvo::telemetry_helpers
