// The SDK's start, its end, and what it makes of the cloud half's events.
#include "facade/sdk_impl.h"

#include <filesystem>
#include <new>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "common/files.h"
#include "common/log.h"
#include "common/logs_directory.h"
#include "facade/services/services.h"
#include "facade/telemetry.h"
#include "mirvane/mirvane.h"

namespace talvo {
namespace {

using xlink::TelemetryEventType;

// The host may change its working directory while the SDK runs. No directory keeps a separator at its end: when memory
// runs out while libstdc++ 12 joins a file's name to one, it frees a wrong address.
std::string Absolute(const std::string& directory) {
  std::error_code error;
  const std::filesystem::path path = std::filesystem::absolute(directory, error);
  if (error) return directory;
  return path.has_filename() ? path : path.parent_path();
}

AppInitParams Normalised(AppInitParams params) {
  params.storage_dir = Absolute(params.storage_dir);
  params.models_dir = Absolute(params.models_dir);
  params.dyn_models_dir = params.dyn_models_dir.empty() ? fs::join(params.storage_dir, ".dynamic_models")
                                                        : Absolute(params.dyn_models_dir);
  if (params.microphone_name.empty()) params.microphone_name = "Talvo Microphone";
  if (params.speaker_name.empty()) params.speaker_name = "Talvo Speaker";
  return params;
}

void PrepareDirectories(const InitParamsBase& params) {
  nn::SetLogsDir(LogsDirectory(params));  // why a model doesn't load stands in its log alone
  if (!fs::safe_create_dir(params.dyn_models_dir))
    Log().warn("Failed to create dyn_models_dir '{}'", params.dyn_models_dir);
}

AudioServiceSetup DevicesOf(const SdkSetup& setup) {
  return {setup.device_manager, setup.audio_element, setup.session_delays};
}

void ReportStart(xlink::TalvoSDK& cloud) {
  cloud.send_telemetry_event(static_cast<std::uint8_t>(TelemetryEventType::ApplicationStart),
                             telemetry_helpers::BuildApplicationStartTelemetry(MachineInfo(TALVO_VERSION)));
}

// Whatever runs on the SDK thread may be inside a host's callback.
void RunSdkThread(Dispatcher& dispatcher) {
  const CallbackScope in_callback;
  dispatcher.Run();
}

}  // namespace

// ---- Start and end ---------------------------------------------------------------------------------------

std::shared_ptr<SdkImpl> SdkImpl::Create(AppInitParams params, const SdkSetup& setup) {
  if (CallbackScope::Active()) throw std::runtime_error("An SDK can't be created inside a callback");
  AwaitEnds();
  return {new SdkImpl(std::move(params), setup), End};
}

SdkImpl::SdkImpl(AppInitParams params, const SdkSetup& setup)
    : params_(Normalised(std::move(params))),
      process_share_(params_),
      user_([this, gate = gate_] {
        const auto inside = gate->Enter();
        return inside ? cloud_->get_access_token() : std::string();
      }),
      cloud_(setup.new_sdk, params_),
      processors_(usage_),
      usage_timer_(dispatcher_) {
  PrepareDirectories(params_);
  services_ = std::make_unique<Services>(dispatcher_, params_, *cloud_, DevicesOf(setup));
  cloud_.SetEventCallbacks(dispatcher_, MakeEventCallbacks());
  ReportStart(*cloud_);
  usage_timer_.Invoke([this] { FlushRawUsage(); }, setup.usage_period);
  thread_.emplace("TalvoSdkImplTd", [this] { RunSdkThread(dispatcher_); });
}

SdkImpl::~SdkImpl() = default;

// Also called on the SDK thread and on threads of a processor, in host's callbacks.
void SdkImpl::End(SdkImpl* sdk) {
  if (!sdk->home_.IsThisOne()) return;
  sdk->RequestStop();
  EndOutsideCallbacks([sdk] {
    sdk->Stop();
    delete sdk;
  });
}

// No callback begins after this, and no operation waits for long.
void SdkImpl::RequestStop() {
  dispatcher_.Stop();
  services_->RequestStop();
  activations_.End();
  deactivations_.End();
  feedbacks_.End();
  cloud_->request_stop();
}

// The services end before the cloud half, so that their last reports still find it.
void SdkImpl::Stop() {
  gate_->Close();
  AwaitEnds();
  processors_.CloseAll();
  thread_.reset();
  services_.reset();
  FlushRawUsage();
}

// ---- Events ----------------------------------------------------------------------------------------------

cloud_interop::EventCallbacks SdkImpl::MakeEventCallbacks() {
  const AppSdkEvents& host = params_.events;
  return {.installer_id_verify = host.installer_id_verify_notify,
          .activation = [this](const auto& login) { HandleActivationEvent(login); },
          .send_passcode = host.send_passcode_notify,
          .deactivation = [this](const auto& logout) { HandleDeactivationEvent(logout); },
          .heartbeat = [this](const auto& heartbeat) { HandleHeartbeatEvent(heartbeat); },
          .health_check = host.health_check_notify,
          .feedback = [this](const auto& feedback) { HandleFeedbackEvent(feedback); },
          .onboarding = host.onboarding_notify,
          .auto_update = host.auto_update_notify,
          .model_ready = [this](const auto& model) { services_->HandleModelReady(model); },
          .selected_models = [this](const auto& models) { services_->HandleSelectedModels(models); },
          .call_list = host.call_list_notify,
          .call_insights = host.call_insights_notify,
          .call_insights_update = host.call_insights_update_notify,
          .event_lost = [this] { HandleLostEvent(); }};
}

void SdkImpl::BeginSession(const ActivationEventDataInternal& login) {
  user_.Begin(login);
  services_->Login().LogIn(login);
}

// A login by API key is known at once, and may so overtake the news of a session that was over before it. The
// host still gets these, but they change nothing here.
void SdkImpl::HandleActivationEvent(const ActivationEventDataInternal& login) {
  if (login.result.success) {
    if (user_.IsActive()) {
      ++overtaken_sessions_;
    } else {
      BeginSession(login);
    }
  }
  activations_.Deliver(login);
  services_->Host().Tell(&AppSdkEvents::activation_notify, login);
}

void SdkImpl::HandleDeactivationEvent(const DeactivationEventData& logout) {
  if (logout.success) {
    if (overtaken_sessions_ > 0) {
      --overtaken_sessions_;
    } else {
      services_->Login().LogOut();  // first, or a callback in it could log in again
      user_.End();
    }
  }
  deactivations_.Deliver(logout);
  services_->Host().Tell(&AppSdkEvents::deactivation_notify, logout);
}

void SdkImpl::HandleHeartbeatEvent(const HeartbeatEventDataInternal& heartbeat) {
  user_.Refresh(heartbeat);
  services_->Login().Refresh(heartbeat);
  services_->Host().Tell(&AppSdkEvents::heartbeat_notify, heartbeat);
}

void SdkImpl::HandleFeedbackEvent(const FeedbackEventData& feedback) {
  feedbacks_.Deliver(feedback);
  services_->Host().Tell(&AppSdkEvents::feedback_notify, feedback);
}

// It may have been the news of a logout. After that of a login the host has to log out, see LogOut().
void SdkImpl::HandleLostEvent() {
  if (cloud_->get_portal_version() == 0) EndLostSession();
  activations_.GiveUp();
  deactivations_.GiveUp();
  feedbacks_.GiveUp();
}

void SdkImpl::EndLostSession() try {
  user_.End();
  dispatcher_.Post([this] {
    if (!user_.IsActive()) services_->Login().LogOut();
  });
} catch (const std::bad_alloc&) {  // the next login makes up for it
}

void SdkImpl::FlushRawUsage() try {
  const std::lock_guard one_at_a_time(usage_mutex_);
  const std::vector<RawUsageStreamEntry> streams = usage_.Snapshot();
  if (!streams.empty()) {
    cloud_->send_telemetry_event(static_cast<std::uint8_t>(TelemetryEventType::RawUsageEvent),
                                 telemetry_helpers::BuildRawUsageTelemetry(streams));
  }
  usage_.PurgeEnded();
} catch (const std::bad_alloc&) {  // the next report has it all, if there is one
}

}  // namespace talvo
