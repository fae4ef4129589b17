// The events that the service builds itself, from its caller's facts and what it knows of machine and agent.
#include <cmath>
#include <string_view>
#include <utility>

#include "telemetry/sender/agent_state.h"
#include "telemetry/service/log.h"
#include "telemetry/service/telemetry_service.h"
#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

using Result = TelemetryTrait::Result;

// The event service expects a specialization, and all models have this one.
constexpr char kSpecialization[] = "IND";

// The value that is written as this text, or the other one.
template <typename Enum>
Enum named(std::string_view text, Enum otherwise) {
  // The fallback does two jobs: its type selects the table of JSON names that is searched, and its
  // value is the answer when no name matches. A caller can't tell an unknown text from one that
  // names the fallback itself.
  for (const json::EnumName& name : json_names(otherwise)) {
    if (name.text == text) return static_cast<Enum>(name.value);
  }
  return otherwise;
}

// Two long names are accepted besides the JSON names of ProductType. Any other text gives Unknown,
// which callers have to handle as "not told" and not as a product.
ProductType product_of(std::string_view model_type) {
  if (model_type == "AccentTranslation") return ProductType::AT;
  if (model_type == "NoiseCancellation") return ProductType::NC;
  return named(model_type, ProductType::Unknown);
}

// JSON has no form for what isn't finite. It would be stored as null, and the event never read again.
FrameDropsMetrics finite(FrameDropsMetrics m) {
  // The pointers lead into the by-value copy, so the caller's metrics stay as they were. The list
  // is kept by hand: a double that is added to FrameDropsMetrics has to be added here, or it can
  // reach the JSON as NaN.
  for (double* value : {&m.duration_minutes, &m.system_cpu_p10, &m.system_cpu_p50, &m.system_cpu_p90,
                        &m.system_cpu_p99, &m.process_cpu_p10, &m.process_cpu_p50, &m.process_cpu_p90,
                        &m.process_cpu_p99, &m.process_memory_mb}) {
    // False for NaN and for both infinities. One bad figure becomes 0 and the others keep their
    // values.
    if (!std::isfinite(*value)) *value = 0;
  }
  return m;
}

}  // namespace

// Nearly all events here start from this. Without a config it returns ServiceNotInitialized, and
// the and_then of the callers then skips building and sending. With no agent logged in, the
// agent's fields keep their defaults, which is no error.
Expected<TelemetryService::EventContext, TelemetryError> TelemetryService::event_context() const {
  const auto current = config();
  if (!current) return not_initialized();
  EventContext context{.common = CommonProperties::of(*system_info_, current->environment)};
  // Read once, so that team, workspace, product and login ID come from the same state even if
  // another thread logs an agent in or out meanwhile.
  if (const auto agent = agent_->get()) {
    context.common.agent_team_id = agent->team_id;
    context.common.agent_workspace_key = agent->workspace_key;
    context.common.product_type = agent->product_code;
    context.model_type = agent->model_type;
    context.login_id = agent->login_id;
  }
  return context;
}

// ---- The application

Result TelemetryService::application_start(std::string username, std::string device_id) {
  log.info("Creating ApplicationStart event for user: {}, device: {}", username, device_id);
  // The lambda captures by reference and moves the strings out, so the log line above has to come
  // before it. If there is no config, the lambda doesn't run and nothing is moved.
  return event_context().and_then([&](const EventContext& context) {
    const system_info::SystemInfo& host = *system_info_;
    TelemetryEvent event = ApplicationStartEvent{.common = context.common,
                                                 .username = std::move(username),
                                                 .device_id = std::move(device_id),
                                                 .user_domain_name = host.user.domain_name,
                                                 .operating_system = host.operating_system.name,
                                                 .os_version = host.operating_system.version,
                                                 .processor_brand = host.cpu.vendor,
                                                 .cpu_model = host.cpu.model,
                                                 .available_memory = std::to_string(host.memory.kibibytes),
                                                 .model_type = context.model_type};
    // Has to precede the send, which moves the event away.
    log.info("Sending ApplicationStart event: {}", json::debug(event));
    return send_event(std::move(event));
  });
}

Result TelemetryService::application_exit(std::string terminate_reason) {
  return event_context().and_then([&](const EventContext& context) {
    // The fields are filled by position, so their order in ApplicationExitEvent matters here.
    return send_event(ApplicationExitEvent{context.common, std::move(terminate_reason), context.model_type});
  });
}

// Builds the same event as application_exit but passes the caller's stop token along, so that the
// caller can end the wait for the send.
Result TelemetryService::application_exit_synchronously(std::string terminate_reason,
                                                        const std::stop_token& stop) {
  return event_context().and_then([&](const EventContext& context) {
    return send_event_synchronously(
        ApplicationExitEvent{context.common, std::move(terminate_reason), context.model_type}, stop);
  });
}

Result TelemetryService::custom_event(std::string name, Properties properties) {
  return event_context().and_then([&](const EventContext& context) {
    // Writing the common properties as JSON and reading them back turns the struct into a flat set
    // of keys. A standard map's merge doesn't overwrite, so a key that the caller has set wins
    // over the common one. If the reading fails, the event still goes out, with the caller's
    // properties alone.
    properties.merge(json::read<Properties>(json::write(context.common)).value_or(Properties()));
    return send_event(CustomEvent{std::move(name), std::move(properties)});
  });
}

// ---- The agent

// The login event itself names no model type; only those after it do.
Result TelemetryService::agent_login(std::string talvo_id, std::string workspace_key, std::string team_id,
                                     std::string agent_id, std::string user_id, std::string /*workspace_id*/,
                                     std::string model_type, std::string installer_id) {
  // Checked before the agent is stored. event_context() would report the same error, but only
  // after a failed login had left its agent behind.
  if (!config()) return not_initialized();
  const ProductType product = product_of(model_type);
  // The login ID is what follows the last dot: "a.b.jane" gives "jane". Without a dot, rfind
  // returns npos, and npos + 1 wraps to 0, so the whole text is taken. talvo_id is copied here
  // because the event below still needs it. An unknown product gets the code "NC", while
  // model_type keeps Unknown.
  agent_->set(AgentState{.talvo_id = talvo_id,
                         .agent_id = std::move(agent_id),
                         .team_id = std::move(team_id),
                         .workspace_key = std::move(workspace_key),
                         .login_id = talvo_id.substr(talvo_id.rfind('.') + 1),
                         .product_code = product == ProductType::AT ? "AT" : "NC",
                         .model_type = product});
  // Reads back the agent that was just set, so the login event already carries the new team,
  // workspace and login ID. The agent stays set even if the event can't be sent.
  return event_context().and_then([&](const EventContext& context) {
    const system_info::SystemInfo& host = *system_info_;
    // The version is looked up by product code, but only for a known product: for an unknown one
    // the code would be "NC", and the event would name the version of a model nobody mentioned.
    return send_event(AgentLoginEvent{
        .common = context.common,
        .talvo_id = std::move(talvo_id),
        .login_id = context.login_id,
        .operating_system = host.operating_system.name,
        .os_version = host.operating_system.version,
        .model_version = product == ProductType::Unknown ? "" : model_version(context.common.product_type),
        .model_specialization = kSpecialization,
        .username = host.user.user_name,
        .user_domain_name = host.user.domain_name.empty() ? "NA" : host.user.domain_name,
        .auto_login = "False",
        .auth0_user_id = std::move(user_id),
        .installer_id = std::move(installer_id),
        .cpu_model = host.cpu.model});
  });
}

// Replaces the whole map, so a code that is absent from the new one has no version afterwards. The
// keys are the product codes that agent_login assigns, "AT" and "NC".
void TelemetryService::set_model_versions(std::map<std::string, std::string> versions) {
  const std::lock_guard lock(mutex_);
  model_versions_ = std::move(versions);
}

// Takes mutex_ itself, so it must not be called with that lock held. The result is a copy made
// under the lock, and an unknown code gives an empty text.
std::string TelemetryService::model_version(const std::string& product_code) const {
  const std::lock_guard lock(mutex_);
  const auto version = model_versions_.find(product_code);
  return version == model_versions_.end() ? "" : version->second;
}

Result TelemetryService::agent_logout(std::string workspace_key, std::string reason) {
  return event_context().and_then([&](const EventContext& context) {
    // Built while the agent is still set, since the common properties and the login ID come from
    // it. The workspace key of the event itself is the caller's.
    Result queued = send_event(AgentLogoutEvent{context.common, std::move(workspace_key), context.login_id,
                                                std::move(reason), context.model_type});
    // The agent is forgotten even if the event could not be queued, and the caller still gets the
    // result of the send. Without a config this isn't reached, and the agent stays.
    agent_->set(std::nullopt);
    return queued;
  });
}

Result TelemetryService::screen_lock_event() {
  return event_context().and_then([&](const EventContext& context) {
    return send_event(ScreenLockEvent{context.common, context.model_type});
  });
}

Result TelemetryService::screen_unlock_event() {
  return event_context().and_then([&](const EventContext& context) {
    // The inner braces fill the lock event's fields, which ScreenUnlockEvent holds as a nested
    // aggregate.
    return send_event(ScreenUnlockEvent{{context.common, context.model_type}});
  });
}

// ---- The voice engine

Result TelemetryService::synthesis_event(bool enabled, std::string context, std::string reason, bool is_mic,
                                         std::string model_type, std::string agent_reason) {
  // Comes first for the same reason as in agent_login: a call before the initialization must not
  // change the agent's model type.
  if (!config()) return not_initialized();
  // Has to happen before event_context(), from which the event takes its model type. An unknown
  // name leaves the agent's present type alone.
  if (const ProductType product = product_of(model_type); product != ProductType::Unknown) {
    agent_->set_model_type(product);
  }
  const SynthesisContext cause = named(context, SynthesisContext::None);
  // The caller's agent reason survives only for the microphone and only if it isn't empty. For
  // incoming audio it is always replaced: with the cause Admin, even a given reason becomes
  // "Disabled by Admin". Only the disabled events carry it.
  if (!is_mic || agent_reason.empty()) {
    agent_reason = cause == SynthesisContext::Admin ? "Disabled by Admin" : "Disabled by User";
  }
  return event_context().and_then([&](const EventContext& known) {
    if (enabled) {
      // The incoming variant wraps the same event, so both directions report the same fields.
      const TalvoEnabledEvent event{known.common, cause, reason, kSpecialization, known.model_type};
      return is_mic ? send_event(event) : send_event(TalvoEnabledIncomingEvent{event});
    }
    const TalvoDisabledEvent event{known.common, cause, reason, agent_reason, known.model_type};
    return is_mic ? send_event(event) : send_event(TalvoDisabledIncomingEvent{event});
  });
}

Result TelemetryService::audio_session_changed(std::string process_name, std::string state,
                                               bool is_talvo_enabled, bool is_input_device_muted,
                                               std::string headset_in_use, std::string default_microphone,
                                               std::string model_version, std::string model_type) {
  // Only the JSON names count here, without the long ones that product_of adds. Unlike
  // synthesis_event, this leaves the agent's model type unchanged; an unknown name gives way to
  // that type below.
  const ProductType product = named(model_type, ProductType::Unknown);
  return event_context().and_then([&](const EventContext& context) {
    // A state that matches no name is reported as Expired.
    return send_event(AudioSessionStateChangedEvent{
        .common = context.common,
        .process_name = std::move(process_name),
        .state = named(state, AudioDeviceState::Expired),
        .model_version = std::move(model_version),
        .model_specialization = kSpecialization,
        .is_talvo_enabled = {is_talvo_enabled},
        .is_input_device_muted = {is_input_device_muted},
        .headset_in_use = std::move(headset_in_use),
        .model_type = product == ProductType::Unknown ? context.model_type : product,
        .default_microphone_in_system_sounds = std::move(default_microphone)});
  });
}

Result TelemetryService::voice_personalisation_event(std::string action, std::string event_type,
                                                     std::string reason, std::string used_mic,
                                                     std::string model_version) {
  return event_context().and_then([&](const EventContext& context) {
    // The model type is here the agent's product code, a text such as "AT", and not the enum value
    // from the context.
    return send_event(VoicePersonalisationEvent{.common = context.common,
                                                .action = std::move(action),
                                                .event_type = std::move(event_type),
                                                .reason = std::move(reason),
                                                .used_mic = std::move(used_mic),
                                                .personalisation_model_version = std::move(model_version),
                                                .model_type = context.common.product_type});
  });
}

Result TelemetryService::frame_drops_detected(FrameDropsMetrics metrics) {
  return event_context().and_then([&](const EventContext& context) {
    // Cleaned before the event is built, because the event may be written to the table as JSON.
    return send_event(FrameDropsDetectedEvent{context.common, finite(metrics), context.model_type});
  });
}

}  // namespace talvo_sdk::telemetry
