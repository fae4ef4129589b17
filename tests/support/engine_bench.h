// An engine service in directories of its own, with two microphones and a speaker, and all that it has
// reported. The test's thread plays the SDK thread:
//
//   EngineBench bench({"OB-NC1.0"});
//   bench.Synthesis({.enable = true});
//   EXPECT_THAT(bench.loads, ElementsAre("NC out 1.0"));
//
// Model files are named without their ending, and come from engine/control/models/test_models.py.
#pragma once

#include <fmt/format.h>

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "audio/direction/converter_engine.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/direction.h"
#include "control/service/engine_service.h"
#include "models/test_models.h"
#include "support/short_names.h"
#include "support/temporary_directory.h"

namespace talvo::control {

class EngineBench {
 public:
  // `listen` adds the callbacks that the bench doesn't record.
  explicit EngineBench(const std::vector<std::string>& packaged,
                       const std::function<void(EngineCallbacks&)>& listen = {}) {
    std::filesystem::create_directory(params.models_dir);
    std::filesystem::create_directory(params.dyn_models_dir);
    for (const std::string& name : packaged) Copy(name, params.models_dir);
    EngineCallbacks callbacks = Recorders();
    if (listen) listen(callbacks);
    service.emplace(dispatcher, callbacks);
    for (const DeviceType side : kBothDirections)
      service->Initialize(side, params, directory.path() / "logs");
    service->directions().SetSupportedModelTypes({kAt, kSe, kLt}, false);
  }

  ~EngineBench() {
    service.reset();
    RemoteSDKWrapper::GetInstance().Cleanup();
    RemoteSDKWrapper::GetInstance().UpdateRemoteInferencingSettings({});
  }

  EngineService* operator->() { return &*service; }
  Direction& operator[](DeviceType side) { return service->directions()[side]; }
  std::optional<Changes> Synthesis(const SynthesisParams& request) {
    return service->synthesizer().Synthesis(request);
  }
  void SetCall(bool running) { service->model_choice().HandleAudioSessionEvent(running ? 1 : 0, kMic); }

  // No engine starts without devices, but one that is resumed runs.
  void PretendRunning(DeviceType side) { (*this)[side].engine->UnPause(); }

  // Runs what has been posted so far, or is due within the delay. The dispatcher ends with that.
  void RunDispatcher(std::chrono::milliseconds delay = {}) {
    dispatcher.DispatchAfter(delay, [this] { dispatcher.Post([this] { dispatcher.Stop(); }); });
    dispatcher.Run();
  }

  static std::filesystem::path File(const std::filesystem::path& folder, const std::string& name) {
    return folder / (name + (name.starts_with("wav2identity") ? ".hdf5" : ".ONNX.hdf5"));
  }
  std::filesystem::path Download(const std::string& name) const { return Copy(name, params.dyn_models_dir); }

  const support::TemporaryDirectory directory;
  const InitParamsBase params{.storage_dir = directory.path(),
                              .models_dir = directory.path() / "packaged",
                              .dyn_models_dir = directory.path() / "downloads"};
  std::vector<AudioDeviceInfo> devices = {{.id = "headset", .device_class = AudioDeviceClass::USB},
                                          {.id = "laptop", .name = "Built-in"},
                                          {.id = "speaker", .type = AudioDeviceType::Spk}};
  bool device_active = false;

  std::vector<std::string> loads;     // "NC out 1.0"
  std::vector<std::string> statuses;  // "NC out 1.0 ready", or "awaited", or "blocking"
  std::vector<std::string> events;    // the name, a blank, the properties
  std::vector<std::string> missing;   // "file", or the product that has no model
  std::vector<engine_state::EngineStateData> states;

  Dispatcher dispatcher;
  std::optional<EngineService> service;

 private:
  static std::filesystem::path Copy(const std::string& name, const std::filesystem::path& folder) {
    std::filesystem::copy_file(File(test::TestModel(""), name), File(folder, name));
    return File(folder, name);
  }

  static std::string Describe(const auto& model) {
    return fmt::format("{} {} {}", GetShortName(model.model_type),
                       ShortDirectionName(DeviceTypeOf(model.is_outbound)), model.model_version);
  }

  EngineCallbacks Recorders() {
    EngineCallbacks callbacks;
    callbacks.devices_provider = [this] {
      std::vector<AudioDevice> list;
      for (const AudioDeviceInfo& device : devices) list.push_back(device.ToAudioDevice());
      return list;
    };
    callbacks.device_infos_provider = [this] { return devices; };
    callbacks.is_device_active = [this](DeviceType) { return device_active; };
    callbacks.on_state = [this](const engine_state::EngineState& report) { states.push_back(report.states); };
    callbacks.on_model_readiness = [this](const std::vector<ModelReadyStatus>& list) {
      for (const ModelReadyStatus& status : list) {
        const char* const waiting = status.is_blocking ? " blocking" : " awaited";
        statuses.push_back(Describe(status) + (status.is_download_required ? waiting : " ready"));
      }
    };
    callbacks.on_model_load = [this](const ModelLoadEventData& load) { loads.push_back(Describe(load)); };
    callbacks.on_model_file_missing = [this] { missing.emplace_back("file"); };
    callbacks.on_model_missing = [this](const SynthesisParams& request) {
      missing.emplace_back(GetShortName(request.model));
    };
    callbacks.send_telemetry_event = [this](const std::string& name, const std::string& properties) {
      events.push_back(name + " " + properties);
    };
    return callbacks;
  }
};

}  // namespace talvo::control
