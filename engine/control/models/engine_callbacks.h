// What the engine's control asks of its owner, and what it tells it. Every function may stay empty.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "audio/converter/voice_converter.h"
#include "audio/devices/audio_device_info.h"
#include "control/reports/engine_state.h"
#include "metering/performance_counter.h"
#include "pipeline/records/qsi_events.h"
#include "talvo/requests.h"

namespace talvo::control {

// These two hold more than the host's records of the same names.
struct ModelReadyStatus {
  ModelType model_type = ModelType::NoiseCancellation;
  bool is_outbound = false;
  bool is_download_required = false;  // the file hasn't arrived yet
  std::string model_version;
  bool is_blocking = false;  // until it has, accent translation has no model for the chosen accents

  bool operator==(const ModelReadyStatus&) const = default;
};

struct ModelLoadEventData {
  ModelType model_type = ModelType::NoiseCancellation;
  bool is_outbound = false;
  std::string model_version;  // empty without a catalogued model
  bool is_dynamic = false;    // works for anybody's voice
};

struct EngineCallbacks {
  // ---- Questions, on the SDK thread
  std::function<std::vector<AudioDevice>()> devices_provider;
  std::function<std::vector<AudioDeviceInfo>()> device_infos_provider;
  std::function<bool(DeviceType side)> is_device_active;  // some program uses the direction's device

  // ---- Reports, on the SDK thread
  std::function<void(const engine_state::EngineState&)> on_state;
  std::function<void(const std::vector<ModelReadyStatus>&)> on_model_readiness;
  std::function<void(const ModelLoadEventData&)> on_model_load;
  // A model's file has vanished. For accent translation no other takes its place, and the second follows.
  std::function<void()> on_model_file_missing;
  std::function<void(const SynthesisParams&)> on_model_missing;
  // The properties are a JSON object.
  std::function<void(const std::string& name, const std::string& properties)> send_telemetry_event;
  std::function<void(bool engaged)> on_aec_engagement;
  // Every 20 minutes in which frames were dropped.
  std::function<void(const SystemPerformanceInfo&)> on_performance;

  // ---- Reports on other threads. They must not wait for the SDK thread, which may be waiting for them.
  std::function<void(std::string reason)> on_aec_failure;  // the canceller has given up; on the audio thread
  ConverterCallbacks converter;                            // of sessions on the vendor's servers
  // False when speech intelligence begins to load its models, true when it works.
  std::function<void(bool ready)> on_qsi_readiness;
  std::function<void(const QSITranscriptEvent&)> on_qsi_transcript;
  std::function<void(const QSIVadEvent&)> on_qsi_vad;
  std::function<void(const std::string& call_id)> on_qsi_drain;
  std::function<void(const QSIEocEvent&)> on_qsi_eoc;
};

}  // namespace talvo::control
