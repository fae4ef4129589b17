// Each part gets those before it. The one call against that order, from the keys to the synthesizer, is a
// function.
#include "control/service/engine_service.h"

#include <utility>

#include "audio/direction/converter_engine.h"
#include "common/app_config/config_fetch_service.h"
#include "common/files.h"
#include "common/log.h"

namespace talvo::control {
namespace {

// The length of the blocks that the devices give and take.
constexpr int kDeviceBufferMs = 20;

}  // namespace

// Builds the parts, opens the catalogue and makes an engine for each direction on request. Members
// are initialised in the order of their declaration, and the parts hold references to those before
// them, so moving a declaration can hand out something not yet made. The function given to
// model_keys_ reaches synthesizer_, which is made later, and therefore mustn't be called during
// construction. Initialize fills in the catalogue first and then the engine, which takes its first
// model from it.
EngineService::EngineService(Dispatcher& dispatcher, EngineCallbacks callbacks)
    : callbacks_(std::move(callbacks)),
      speech_intelligence_(callbacks_, model_discovery_, model_switch_state_),
      directions_(dispatcher, callbacks_, model_discovery_),
      model_keys_(dispatcher, callbacks_, model_discovery_, directions_, model_switch_state_,
                  [this](const SynthesisParams& params) { synthesizer_.Synthesis(params); }),
      personalisation_(model_discovery_, directions_, model_keys_),
      synthesizer_(callbacks_, model_discovery_, directions_, model_switch_state_, model_keys_,
                   personalisation_),
      echo_feature_(callbacks_, directions_),
      remote_feature_(directions_, model_keys_, personalisation_),
      model_choice_(callbacks_, model_discovery_, directions_, model_switch_state_, synthesizer_,
                    remote_feature_, speech_intelligence_),
      performance_reports_(dispatcher, callbacks_, directions_) {}

// The engines stop while every part still exists. Their error callback reaches directions_ through
// this object, and members are destroyed only after this body.
EngineService::~EngineService() {
  directions_.Stop();
}

// Can be called once per side and again later. The first call decides the catalogue's directories,
// since later ones find it there. It has to come before CreateEngine, which uses the catalogue
// unchecked.
void EngineService::Initialize(DeviceType side, const InitParamsBase& params, const std::string& logs_dir) {
  if (!model_discovery_) OpenCatalogue(params);
  personalisation_.Initialize(params.models_dir);
  if (!directions_.Engine(side)) CreateEngine(side, params, logs_dir);
  if (IsMic(side) && !model_keys_.headset_detection_ && !params.storage_dir.empty())
    model_keys_.headset_detection_ = CreateHeadsetDetectionService(fs::join(params.storage_dir, "config"));
  performance_reports_.StartPerfCounterTimer();
}

void EngineService::OpenCatalogue(const InitParamsBase& params) {
  model_discovery_.emplace(params.models_dir, params.storage_dir, params.dyn_models_dir);
  // A failed fetch still leaves a catalogue in place, and remote models can be registered in it
  // later.
  if (model_discovery_->FetchModels(/*include_dynamic=*/false)) return;
  Log().warn("EngineService::Initialize: No local models found in: {} (remote inference mode - this is OK)",
             params.models_dir);
}

void EngineService::CreateEngine(DeviceType side, const InitParamsBase& params, const std::string& logs_dir) {
  auto engine = std::make_unique<ConverterEngine>(
      IsMic(side), params.microphone_name, params.speaker_name,
      [this](const StreamErrorInfo& info) { directions_.HandleStreamError(info); });
  engine->Initialize(params.models_dir, logs_dir, kDeviceBufferMs, params.storage_dir);
  engine->SetQSIController(&speech_intelligence_.controller());
  // Whichever side comes first makes the buffer, and the second engine gets the same one.
  if (!speaker_reference_buffer_) speaker_reference_buffer_ = std::make_shared<SpeakerReferenceBuffer>();
  engine->SetSpeakerReferenceBuffer(speaker_reference_buffer_);
  if (IsMic(side)) engine->SetAecHardFailureCallback(callbacks_.on_aec_failure);
  engine->SetCallbacks(callbacks_.converter);

  Direction& direction = directions_[side];
  direction.model_params = model_discovery_->GetSelectedModel(ModelType::NoiseCancellation, side);
  // The engine is handed over last, fully wired. If a step above throws, the direction has no
  // engine yet and the next Initialize makes one anew.
  direction.engine = std::move(engine);
}

void EngineService::HandleDeactivation() {
  Log().info("EngineService::HandleDeactivation");
  model_choice_.Reset();
}

// Before Initialize there is no catalogue, and the text is dropped, not kept for later.
void EngineService::ApplyModelConfigOverride(const std::string& text) {
  Log().info("EngineService::ApplyModelConfigOverride");
  if (model_discovery_) {
    model_discovery_->ApplyModelConfigOverrides(text);
  } else {
    Log().warn("EngineService::ApplyModelConfigOverride: model_discovery_ is null");
  }
}

// ---- The vendor's lists of headsets ----------------------------------------------------------------------

void EngineService::StartConfigFetch(const std::string& override_url, const std::string& settings_timestamp) {
  if (!config_fetch_) {
    Log().info("EngineService::StartConfigFetch: ConfigFetchService not initialized");
    return;
  }
  // The address is set first, because FetchAsync takes only the timestamp.
  config_fetch_->SetOverrideUrl(override_url);
  config_fetch_->FetchAsync(settings_timestamp);
}

// False stands for both cases: no detection service, and a service without data.
bool EngineService::HasCachedHeadsetData() const {
  return model_keys_.headset_detection_ && model_keys_.headset_detection_->HasData();
}

std::string EngineService::GetCachedSettingsTimestamp() const {
  return config_fetch_ ? config_fetch_->GetCachedSettingsTimestamp() : "";
}

}  // namespace talvo::control
