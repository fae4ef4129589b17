// At most one thread initialises the controller. It is joined before the next one starts.
#include "control/service/speech_intelligence.h"

#include <exception>
#include <functional>

#include "common/files.h"
#include "common/log.h"

namespace talvo::control {

SpeechIntelligence::SpeechIntelligence(const EngineCallbacks& callbacks, const Catalogue& model_discovery,
                                       const ModelSwitchState& model_switch_state)
    : callbacks_(callbacks),
      model_discovery_(model_discovery),
      model_switch_state_(model_switch_state),
      qsi_controller_(std::bind_front(&SpeechIntelligence::PassOnRedacted, this), callbacks.on_qsi_vad,
                      callbacks.on_qsi_drain, callbacks.on_qsi_eoc) {}

SpeechIntelligence::~SpeechIntelligence() {
  qsi_enabled_ = false;
  WaitForQsiAsyncInitIfRunning();
}

void SpeechIntelligence::InitializeSpeechIntelligence(bool enable, const QsiRuntimeConfig& config) {
  qsi_enabled_ = enable;
  qsi_config_ = config;
  if (enable) {
    FollowSelection();
  } else {
    WaitForQsiAsyncInitIfRunning();
    qsi_controller_.Deinitialize();
  }
}

void SpeechIntelligence::ReinitializeSpeechIntelligence() {
  if (qsi_enabled_ && model_switch_state_.HasPendingQsiModel()) {
    Log().info(
        "EngineService::ReinitializeSpeechIntelligence: deferring until portal STT, PII, and EOC downloads "
        "complete");
    return;
  }
  FollowSelection();
}

void SpeechIntelligence::FollowSelection() {
  if (!qsi_enabled_) return;
  const std::optional<QsiRuntimeConfig> config = WithSelectedModels();
  if (!config) return;
  if (model_switch_state_.SessionCount(DeviceType::Microphone) > 0 && qsi_controller_.IsInitialized()) {
    qsi_init_deferred_ = true;
    Log().info("EngineService::InitializeSpeechIntelligence: deferring QSI init until no active sessions");
    return;
  }
  StartInitialization(*config);
}

std::optional<QsiRuntimeConfig> SpeechIntelligence::WithSelectedModels() const {
  const auto path_of = [&](ModelType type) -> std::optional<std::string> {
    const auto model =
        model_discovery_ ? model_discovery_->GetSelectedModel(type, DeviceType::Microphone) : std::nullopt;
    return model ? std::optional(fs::path_to_string(model->path)) : std::nullopt;
  };
  const auto stt = path_of(ModelType::STT), pii = path_of(ModelType::PII), eoc = path_of(ModelType::EOC);
  if (stt && pii && eoc) return qsi_config_.WithModelPaths(stt, pii, eoc);
  const auto state = [](const std::optional<std::string>& path) { return path ? "ready" : "missing"; };
  Log().info(
      "EngineService::InitializeSpeechIntelligence: deferring QSI init until STT, PII, and EOC models are on "
      "disk (stt:{} pii:{} eoc:{})",
      state(stt), state(pii), state(eoc));
  return std::nullopt;
}

void SpeechIntelligence::StartInitialization(const QsiRuntimeConfig& config) {
  if (qsi_init_running_.exchange(true)) return;
  try {
    qsi_init_thread_.emplace("TalvoQsiInitTd", [this, config] {
      RunInitialization(config);
      qsi_init_running_ = false;
    });
  } catch (...) {
    qsi_init_running_ = false;  // or no later request could start a thread
    throw;
  }
}

// ---- On the thread ---------------------------------------------------------------------------------------

void SpeechIntelligence::RunInitialization(const QsiRuntimeConfig& config) try {
  if (!qsi_enabled_) {
    Log().info("EngineService::InitializeSpeechIntelligence: init cancelled before start");
    return;
  }
  PostQsiModelsReadiness(false);
  qsi_controller_.Initialize(config);
  // Another SDK may have removed the PII file just now, and these transcripts leave the machine.
  if (qsi_controller_.IsInitialized() && !qsi_controller_.HasPiiContext()) {
    qsi_controller_.Deinitialize();
    return HandleFailedInitialization("the PII model file has gone");
  }
  if (!qsi_enabled_) {
    Log().info("EngineService::InitializeSpeechIntelligence: disabled during init, deinitializing QSI");
    qsi_controller_.Deinitialize();
  }
  if (qsi_controller_.IsInitialized() && qsi_controller_.ActiveConfig().Equals(config))
    qsi_init_deferred_ = false;
  if (IsQsiReady()) PostQsiModelsReadiness(true);
} catch (const std::exception& error) {
  HandleFailedInitialization(error.what());
}

void SpeechIntelligence::HandleFailedInitialization(const char* reason) try {
  Log().error("EngineService::InitializeSpeechIntelligence: QSI init failed: {}", reason);
  if (!qsi_enabled_) qsi_controller_.Deinitialize();
} catch (const std::exception& error) {
  Log().error("EngineService::InitializeSpeechIntelligence: Deinit after failure: {}", error.what());
}

void SpeechIntelligence::PostQsiModelsReadiness(bool ready) const {
  if (callbacks_.on_qsi_readiness) callbacks_.on_qsi_readiness(ready);
}

// ---- On the controller's threads -------------------------------------------------------------------------

// A controller whose PII file has just gone may transcribe a running call until it is deinitialised.
void SpeechIntelligence::PassOnRedacted(const QSITranscriptEvent& transcript) const {
  const bool redacted = !transcript.unredacted_text.empty();
  if (redacted && callbacks_.on_qsi_transcript) callbacks_.on_qsi_transcript(transcript);
}

}  // namespace talvo::control
