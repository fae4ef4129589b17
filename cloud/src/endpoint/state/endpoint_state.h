// What the endpoint is doing right now: who is logged in, which features run, on which hardware.
//
// The features are AT (accent translation), NC (noise cancellation), SE (speech enhancement) and LT (language
// translation). Each exists outbound, on the agent's voice, and inbound, on the caller's. A feature is
// "enabled" when it is switched on, and "engaged" while it works on sound.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace talvo_sdk::json {
struct EnumName;
class Fields;
}  // namespace talvo_sdk::json

namespace talvo_sdk::endpoint {

// Whether a feature is enabled. Left as it is: off.
struct ModelState {
  bool state = false;
  std::string model_in_use;
  std::string reason;  // empty: none

  bool operator==(const ModelState&) const = default;
  void fields(json::Fields& f);
};

struct CallStatus {
  std::string call_id;
  bool state = false;  // whether the call goes on

  bool operator==(const CallStatus&) const = default;
  void fields(json::Fields& f);
};

struct LanguagePair {
  std::string source;
  std::string target;

  bool operator==(const LanguagePair&) const = default;
  void fields(json::Fields& f);
};

// ---- Hardware

enum class ConnectionType : std::uint8_t { Usb, Bluetooth, Other, Hdmi, Virtual };
std::span<const json::EnumName> json_names(ConnectionType);

struct HardwareDevice {
  std::string name;
  std::string vendor;
  std::optional<std::string> serial_number;
  ConnectionType connection_type = ConnectionType::Other;

  bool operator==(const HardwareDevice&) const = default;
  void fields(json::Fields& f);
};

struct HardwareState {
  std::optional<std::string> os;
  std::optional<std::string> processor;
  std::optional<std::string> machine_id;
  std::optional<HardwareDevice> headset;
  std::optional<HardwareDevice> mic;

  bool operator==(const HardwareState&) const = default;
  void fields(json::Fields& f);
};

// ---- Problems of the endpoint

enum class IcpErrorCode : std::uint8_t { HighCpuUsage, IncompatibleHeadset, AudioDeviceFailure };
std::span<const json::EnumName> json_names(IcpErrorCode);

struct IcpErrorInfo {
  std::optional<std::string> severity;
  std::optional<std::string> message;
  std::optional<std::string> description;

  bool operator==(const IcpErrorInfo&) const = default;
  void fields(json::Fields& f);
};

struct IcpError {
  IcpErrorCode error_code = IcpErrorCode::HighCpuUsage;
  std::optional<bool> resolved;
  IcpErrorInfo info;

  bool operator==(const IcpError&) const = default;
  void fields(json::Fields& f);
};

// ---- The whole

// It changes by the updates of state_update.h. Which features may be on together is told in exclusivity.h.
struct EndpointState {
  bool logged_in_status = false;
  bool mic_engaged_status = false;
  bool at_engaged_status = false;
  bool nc_engaged_status = false;
  bool speaker_engaged_status = false;
  bool inbound_nc_engaged_status = false;
  bool inbound_at_engaged_status = false;
  ModelState inbound_at_enabled_status;
  ModelState inbound_nc_enabled_status;
  ModelState at_enabled_status;
  ModelState nc_enabled_status;
  bool se_engaged_status = false;
  bool inbound_se_engaged_status = false;
  ModelState se_enabled_status;
  ModelState inbound_se_enabled_status;
  bool lt_engaged_status = false;
  bool inbound_lt_engaged_status = false;
  ModelState lt_enabled_status;
  ModelState inbound_lt_enabled_status;
  std::optional<LanguagePair> lt_languages;
  std::optional<LanguagePair> inbound_lt_languages;
  CallStatus call_status;
  HardwareState hardware_state;
  std::vector<IcpError> icp_error;  // oldest first; a code may stand there more than once

  bool operator==(const EndpointState&) const = default;
};

}  // namespace talvo_sdk::endpoint
