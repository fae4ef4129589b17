// The fields of the state's records. The engine half writes them as the event service reads them.
#include "endpoint/state/endpoint_state.h"

#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

void ModelState::fields(json::Fields& f) {
  f.required("state", state);
  f.required("modelInUse", model_in_use);
  // The key may be missing, which leaves the reason empty, and an empty reason isn't written. A
  // null is refused all the same.
  f.defaulted("reason", reason).leave_out_empty();
}

void CallStatus::fields(json::Fields& f) {
  f.required("state", state);
  f.required("callId", call_id);
}

void LanguagePair::fields(json::Fields& f) {
  f.required("source", source);
  f.required("target", target);
}

json::EnumNames json_names(ConnectionType) {
  using enum ConnectionType;
  // The third text, where there is one, is the spelling in JSON. A second entry for a value adds a
  // spelling for reading, while the first entry decides the writing: "USB" is read as Usb and
  // written as "Usb". The table is static because the returned span points into it.
  static constexpr json::EnumName names[] = {
      {Usb, "Usb"},   {Usb, "Usb", "USB"},    {Bluetooth, "Bluetooth"}, {Other, "Other"},
      {Hdmi, "Hdmi"}, {Hdmi, "Hdmi", "HDMI"}, {Virtual, "Virtual"}};
  return names;
}

void HardwareDevice::fields(json::Fields& f) {
  f.required("name", name);
  f.required("vendor", vendor);
  f.required("connectionType", connection_type);
  f.optional("serialNumber", serial_number);
}

// Without leave_out_empty a value that isn't known is written as null, so all five keys are there.
void HardwareState::fields(json::Fields& f) {
  f.optional("os", os);
  f.optional("processor", processor);
  f.optional("machineId", machine_id);
  f.optional("headset", headset);
  f.optional("mic", mic);
}

json::EnumNames json_names(IcpErrorCode) {
  using enum IcpErrorCode;
  // Here the only entry has a third text, so "CPU_ERROR" is read and written, and "HighCpuUsage"
  // is refused.
  static constexpr json::EnumName names[] = {
      {HighCpuUsage, "HighCpuUsage", "CPU_ERROR"},
      {IncompatibleHeadset, "IncompatibleHeadset", "HEADSET_ERROR"},
      {AudioDeviceFailure, "AudioDeviceFailure", "AUDIO_DEVICE_ERROR"}};
  return names;
}

void IcpErrorInfo::fields(json::Fields& f) {
  f.optional("severity", severity).leave_out_empty();
  f.optional("message", message).leave_out_empty();
  f.optional("description", description).leave_out_empty();
}

void IcpError::fields(json::Fields& f) {
  f.required("errorCode", error_code);
  f.optional("resolved", resolved).leave_out_empty();
  // The object itself must be there, though it may be empty: {}.
  f.required("info", info);
}

}  // namespace talvo_sdk::endpoint
