// One entry for each kind of message.
#include "sdk/sdk_impl_ref.h"

#include <type_traits>
#include <utility>
#include <variant>

#include "bridge/conversions.h"
#include "sdk/log.h"
#include "utils/json/json.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::sdk {
namespace {

using bridge::to_bridge;
using messaging::Messages;
using Callback = xlink::SdkEventCallback;

template <typename... Functions>
struct Overloaded : Functions... {
  using Functions::operator()...;
};
template <typename... Functions>
Overloaded(Functions...) -> Overloaded<Functions...>;  // clang needs to be told

std::string file_name(const types::structs::ModelInfo& model) {
  if (!model.destination_path) return {};
  std::string name = model.destination_path->filename();
  return text::to_valid_utf8(name) == name ? name : "";
}

}  // namespace

SdkImplRef::SdkImplRef(user::UserTrait& user, call_insights::CallInsightsService& call_insights,
                       std::stop_token stop, std::stop_token stop_saving,
                       std::function<void()> request_model_check)
    : user_(user),
      call_insights_(call_insights),
      stop_(std::move(stop)),
      stop_saving_(std::move(stop_saving)),
      request_model_check_(std::move(request_model_check)) {}

void SdkImplRef::set_event_callback(std::shared_ptr<const Callback> callback) {
  const std::lock_guard lock(mutex_);
  callback_.swap(callback);  // the earlier one is destroyed without the lock, or by who is just calling it
}

std::shared_ptr<const Callback> SdkImplRef::callback() {
  const std::lock_guard lock(mutex_);
  return callback_;
}

void SdkImplRef::report_lost_event() noexcept {
  if (const auto engine = callback()) engine->event_lost();
}

void SdkImplRef::process_message(Messages message) {
  if (log.passes(logging::Level::Debug)) log.debug("Got message {}", json::debug(message));
  const Overloaded handle = {
      [&](Messages::InstallerIdVerify& m) {
        notify(&Callback::installer_id_event_notify, to_bridge(std::move(m.data)));
      },
      [&](Messages::Activate& m) {
        const bool success = m.data.success;
        notify(&Callback::activation_event_notify, to_bridge(std::move(m.data)));
        if (!success) return;
        guarded([&] {  // the login has been told, whatever becomes of this
          logged("Failed to check models ready", user_.fetch_selected_models(stop_), stop_);
        });
      },
      [&](Messages::EmailPasscode& m) { notify(&Callback::send_passcode_event_notify, std::move(m.data)); },
      [&](Messages::ShouldDeactivate& m) {
        logged("Failed to deactivate user", user_.deactivate_user(m.error, stop_), stop_);
      },
      [&](Messages::Deactivate& m) { notify(&Callback::deactivation_event_notify, std::move(m.data)); },
      [&](Messages::HeartBeat& m) {
        notify(&Callback::heartbeat_event_notify, to_bridge(std::move(m.data)));
        logged("Failed to get selected models", user_.fetch_selected_models(stop_), stop_);
      },
      [&](Messages::HealthCheck& m) { notify(&Callback::health_check_event_notify, m.data); },
      [&](Messages::Feedback& m) { notify(&Callback::feedback_event_notify, m.data); },
      [&](Messages::Onboarding& m) { notify(&Callback::onboarding_event_notify, std::move(m.data)); },
      [&](Messages::AutoUpdateEvent& m) { notify(&Callback::auto_update_event_notify, std::move(m.data)); },
      [&](Messages::Shutdown&) {
        log.info("Shutting down SDK");
        user_.handle_shutdown(stop_saving_);
      },
      [&](Messages::ModelReady& m) {
        handle_model_download_telemetry_event("ModelDownloadSucceeded", file_name(m.data));
        if (log.passes(logging::Level::Debug)) {
          log.debug("Model ready event received: {}", json::debug(m.data));
        }
        notify(&Callback::model_ready_event_notify, to_bridge(std::move(m.data)));
      },
      [&](Messages::ModelDownloadStarted& m) {
        handle_model_download_telemetry_event("ModelDownloadStarted", m.file_name);
      },
      [&](Messages::ModelDownloadFailed& m) {
        handle_model_download_telemetry_event("ModelDownloadFailed", m.file_name);
        untagged_log.warn("Model download failed: file={}, error={}", m.file_name, m.error);
        if (m.needs_new_link) request_model_check_();
      },
      [&](Messages::SelectedModels& m) {
        log.debug("Selected models event received ({} models)", m.data.models.size());
        notify(&Callback::process_selected_models, to_bridge(std::move(m.data)));
      },
      [&](Messages::CallList& m) { notify(&Callback::call_list_event_notify, std::move(m.data)); },
      [&](Messages::CallInsights& m) {
        notify(&Callback::call_insights_event_notify, to_bridge(std::move(m.data)));
      },
      [&](Messages::CallInsightsUpdate& m) {
        const bool success = m.data.has_value();
        notify(&Callback::call_insights_update_event_notify, std::move(m.call_id), success,
               to_bridge(std::move(m.data).value_or(types::structs::InsightsData())));
      },
      [&](Messages::PortalAuthUpdate& m) { call_insights_.set_portal_auth(std::move(m.auth)); },
      [&](Messages::TelemetryEvent& m) { send_telemetry_event(m.event_type, m.json); },
      [&](Messages::TranscriptPublish& m) {
        untagged_log.debug("SDK: Publishing transcripts: {} bytes", m.json.size());
        user_.publish_transcripts(m.json, stop_saving_);
      },
      [&](Messages::QSIDrainEvent& m) {
        untagged_log.debug("SDK: QSI drain complete for call_id=\"{}\"", m.call_id);
        user_.notify_qsi_drain(m.call_id, stop_saving_);
      },
  };
  std::visit(handle, message.content);
}

template <typename... Records>
void SdkImplRef::notify(void (Callback::*operation)(Records...) const,
                        std::type_identity_t<Records>... records) {
  if (const auto engine = callback()) (engine.get()->*operation)(std::move(records)...);
}

void SdkImplRef::handle_model_download_telemetry_event(std::string event, std::string file_name) {
  const types::structs::ModelDownloadEventTelemetryBody body{{std::move(event), {std::move(file_name)}}};
  send_telemetry_event(types::enums::TelemetryEventType::CustomEvent, json::write(body));
}

void SdkImplRef::send_telemetry_event(types::enums::TelemetryEventType type, const std::string& json) {
  if (log.passes(logging::Level::Debug)) log.debug("Sending telemetry event type={}", json::debug(type));
  user_.handle_telemetry_event(type, json, stop_saving_);
}

}  // namespace talvo_sdk::sdk
