// The services know a product in a direction as a flow.
#include "control/reports/model_events.h"

#include <fmt/format.h>

#include <string_view>

#include "common/direction.h"
#include "common/json_text.h"

namespace talvo::telemetry_helpers {
namespace {

std::string_view Flow(ModelType type, bool is_mic) {
  switch (type) {
    case ModelType::NoiseCancellation:
      return is_mic ? "NC_OUT" : "NC_IN";
    case ModelType::SpeechEnhancement:
      return is_mic ? "SE_OUT" : "SE_IN";
    case ModelType::AccentTranslation:
      return "AT";
    default:
      return "Unknown";
  }
}

std::string KeyMembers(bool is_mic, const std::string& outbound_key, const std::string& inbound_key) {
  return fmt::format(R"("change":"{}","outboundKey":{},"inboundKey":{})", DirectionName(is_mic),
                     Quoted(outbound_key), Quoted(inbound_key));
}

}  // namespace

std::string BuildModelSwitchEventPropsJson(ModelType type, bool is_mic, const std::string& file_name) {
  return fmt::format(R"({{"Flow":"{}","FileName":{}}})", Flow(type, is_mic), Quoted(file_name));
}

std::string BuildModelLoadFailedEventPropsJson(ModelType type, bool outbound, const std::string& file_name) {
  return BuildModelSwitchEventPropsJson(type, outbound, file_name);
}

std::string BuildSEKeyChangeEventPropsJson(bool is_mic, const std::string& outbound_key,
                                           const std::string& inbound_key) {
  return fmt::format("{{{}}}", KeyMembers(is_mic, outbound_key, inbound_key));
}

std::string BuildModelKeyChangeEventPropsJson(ModelType type, bool is_mic, const std::string& outbound_key,
                                              const std::string& inbound_key) {
  return fmt::format(R"({{"modelType":"{}",{}}})", GetEnumName(type),
                     KeyMembers(is_mic, outbound_key, inbound_key));
}

}  // namespace talvo::telemetry_helpers
