// What the SDK reports about devices, calls, models and the conversion of each direction.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "talvo/enums.h"

namespace talvo {

// ---- Devices and calls -----------------------------------------------------------------------------------

struct AudioDevice {
  std::string id;
  std::string name;
  DeviceType type = DeviceType::Microphone;
  bool is_default = false;  // the system's choice for this direction
};

struct DeviceInUseData {
  DeviceType device = DeviceType::Microphone;
  bool in_use = false;  // some program has an open audio session in this direction
};

struct CallTrackEventData {
  std::string call_id;
  std::string start_time;
  std::string end_time;                    // empty while the call lasts
  std::vector<std::string> process_names;  // of the programs that have the call's audio sessions
};

// ---- Models ----------------------------------------------------------------------------------------------

struct ModelReadyStatus {
  ModelType model_type = ModelType::NoiseCancellation;
  bool is_outbound = false;  // for the microphone
  bool is_remote = false;    // runs on the vendor's servers and has no file
  std::string model_version;
  bool is_ready = false;
};

struct ModelLoadEventData {
  ModelType model_type = ModelType::NoiseCancellation;
  bool is_outbound = false;
  std::string model_version;
  bool is_remote = false;
};

// The end of a speaker's enrolment.
struct VoicePersonalisationResult {
  std::int32_t status = 0;  // 0: the voice was accepted; 2: it was not, or another enrolment is running
  VoicePersonalisationType type = VoicePersonalisationType::Manual;
};

// ---- Conversion ------------------------------------------------------------------------------------------

struct PipelineStateEventData {
  PipelineState state = PipelineState::UNKNOWN;
  DeviceType device = DeviceType::Microphone;
};

struct DirectionSynthesisState {
  bool enabled = false;  // conversion is switched on
  bool engaged = false;  // and there is sound to convert
  std::int32_t state = 0;
};

struct SynthesisStateEventData {
  DirectionSynthesisState microphone;
  DirectionSynthesisState speaker;
};

// ---- Language translation --------------------------------------------------------------------------------

struct TranscriptEventData {
  std::string transcript;  // as the translation service wrote it
  DeviceType device = DeviceType::Microphone;
};

// The languages that the translation service settled on.
struct LanguageRouteData {
  std::string lang_in;
  std::string lang_out;
  std::int32_t utterance_idx = 0;
  bool is_final = false;
};

struct LanguageRouteEventData {
  LanguageRouteData route;
  DeviceType device = DeviceType::Microphone;
};

// How far the translation of one utterance was behind, in the service's two measures; 0 where it gave none.
struct SpeechLatencyData {
  std::int32_t utterance_idx = 0;
  float ttfs_ms = 0;
  float tals_ms = 0;
};

struct SpeechLatencyEventData {
  SpeechLatencyData latency;
  DeviceType device = DeviceType::Microphone;
};

}  // namespace talvo
