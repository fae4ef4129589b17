// The state of the voice products, as the cloud half reads it. A report is a partial update: what it leaves
// out stays as it was. The members are named after their keys; "inbound" is the speaker's direction.
//
// to_json() gives a record's compact text, with the keys in ascending order.
#pragma once

#include <optional>
#include <string>

namespace talvo::engine_state {

// One product in one direction.
struct StatusState {
  bool state = false;      // switched on
  std::string modelInUse;  // the model's version; empty without one
  std::string reason;      // why it was switched off; left out when empty
};

struct LanguageState {
  std::string source;
  std::string target;
};

struct DeviceInfo {
  std::string name;
  std::string vendor;
  std::string connectionType;
  std::string serialNumber;  // no platform tells it
};

struct HardwareState {
  std::optional<DeviceInfo> mic;
  std::optional<DeviceInfo> headset;
};

// A direction is engaged while a program uses its device, and a product when it is switched on there too.
struct EngineStateData {
  std::optional<StatusState> atEnabledStatus;
  std::optional<StatusState> inboundAtEnabledStatus;
  std::optional<StatusState> ncEnabledStatus;
  std::optional<StatusState> inboundNcEnabledStatus;
  std::optional<HardwareState> hardwareState;
  std::optional<bool> micEngagedStatus;
  std::optional<bool> atEngagedStatus;
  std::optional<bool> inboundAtEngagedStatus;
  std::optional<bool> ncEngagedStatus;
  std::optional<bool> speakerEngagedStatus;
  std::optional<bool> inboundNcEngagedStatus;
  std::optional<StatusState> seEnabledStatus;
  std::optional<StatusState> inboundSeEnabledStatus;
  std::optional<bool> seEngagedStatus;
  std::optional<bool> inboundSeEngagedStatus;
  std::optional<StatusState> ltEnabledStatus;
  std::optional<StatusState> inboundLtEnabledStatus;
  std::optional<bool> ltEngagedStatus;
  std::optional<bool> inboundLtEngagedStatus;
  std::optional<LanguageState> ltLanguages;
  std::optional<LanguageState> inboundLtLanguages;
};

struct EngineState {
  EngineStateData states;
  std::string eventType = "ENDPOINT_STATE";
};

std::string to_json(const EngineState& report);

}  // namespace talvo::engine_state

// What changes when a program begins or ceases to use a device. These are the "states" of such a report.
namespace talvo::audio_state {

struct AudioMicStateData {
  bool micEngagedStatus = false;
  bool atEngagedStatus = false;
  bool ncEngagedStatus = false;
  bool seEngagedStatus = false;
  bool ltEngagedStatus = false;
};

struct AudioSpeakerStateData {
  bool speakerEngagedStatus = false;
  bool inboundNcEngagedStatus = false;
  bool inboundSeEngagedStatus = false;
  bool inboundLtEngagedStatus = false;
  bool inboundAtEngagedStatus = false;
};

std::string to_json(const AudioMicStateData& states);
std::string to_json(const AudioSpeakerStateData& states);

}  // namespace talvo::audio_state
