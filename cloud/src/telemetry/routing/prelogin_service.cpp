// The three payloads, their keys in the order in which the event service knows them.
#include "telemetry/routing/prelogin_service.h"

#include <utility>

#include "telemetry/service/setup.h"
#include "utils/log/log.h"
#include "utils/text/times.h"

namespace talvo_sdk::telemetry {
namespace {

using system_info::SystemInfo;
using Type = types::enums::TelemetryEventType;

const logging::Logger log("talvo_sdk::telemetry::prelogin_service", "PreLoginService");

HeaderProvider create_prelogin_header_provider() {
  return [] { return http::Headers{{"Content-Type", "application/json"}, {"Accept", "application/json"}}; };
}

std::string os_details(const SystemInfo& host) {
  return host.operating_system.name + " " + host.operating_system.version;
}

std::string first_known(const std::string& reported, const std::string& learnt) {
  if (!reported.empty()) return reported;
  return learnt.empty() ? "Unknown" : learnt;
}

void log_failure(std::string_view event, const TelemetryTrait::Result& sent) {
  if (!sent) log.error("Failed to send {}: {}", event, sent.error().text());
}

}  // namespace

PreLoginService::PreLoginService(Delivery& delivery, types::enums::Environment environment,
                                 std::filesystem::path config_dir,
                                 std::shared_ptr<const SystemInfo> system_info)
    : clock_(delivery.clock()),
      system_info_(std::move(system_info)),
      config_(create_telemetry_config(delivery.services(), environment, "/api/v1/events/pre-login",
                                      "prelogin_events", "prelogin_service", std::move(config_dir),
                                      create_prelogin_header_provider())),
      service_(wrap_telemetry_service(delivery, system_info_)) {}

bool PreLoginService::try_send(Type type, std::string_view json, const std::stop_token& stop) {
  if (type != Type::ApplicationStart && type != Type::ApplicationExit && type != Type::CustomEvent)
    return false;
  json::Document report(json);  // empty for a text that isn't JSON: the event then goes without its values
  const Reported data = member(report.root(), "data").value_or(report.root());
  if (type == Type::ApplicationStart) {
    log_failure("application_started", queue(build_application_started_payload(data)));
  } else if (type == Type::ApplicationExit) {
    log_failure("application_exit", send_at_once(build_application_exit_payload(data), stop));
  } else if (get_string(data, "name") == "InstallSuccessEvent") {
    log_failure("install_success", queue(build_install_success_payload(data)));
  } else {
    return false;
  }
  return true;
}

PreLoginService::Result PreLoginService::ensure_initialized() {
  if (service_->is_initialized()) return {};
  return telemetry::ensure_initialized(*service_, config_).map([] { log.info("Initialized"); });
}

PreLoginService::Result PreLoginService::queue(const Payload& payload) {
  return ensure_initialized().and_then(
      [&] { return service_->send_raw_event(Type::CustomEvent, json::write(payload)); });
}

PreLoginService::Result PreLoginService::send_at_once(const Payload& payload, const std::stop_token& stop) {
  return ensure_initialized().and_then([&] {
    return service_->send_event_synchronously(RawEvent{Type::CustomEvent, json::write(payload)}, stop);
  });
}

// ---- Payloads

PreLoginService::Payload PreLoginService::build_install_success_payload(const Reported& data) const {
  const SystemInfo& host = *system_info_;
  const Reported properties = member(data, "properties");
  return {{"appGeneration", host.app_generation},
          {"appVersion", host.app_version.to_string()},
          {"sysDomainName", host.user.domain_name},
          {"driverVersion", ""},
          {"driverInstallationStatus", ""},
          {"eventTime", event_time()},
          {"eventType", "install_success"},
          {"installerId",
           get_string(properties, "InstallerId").value_or(get_optional_string(properties, "InstallationId"))},
          {"cpuModel", host.cpu.model},
          {"machineId", host.machine.name},
          {"metadata", get_optional_string(properties, "InstallationTime")},
          {"osDetails", os_details(host)},
          {"processorBrand", host.cpu.vendor}};
}

PreLoginService::Payload PreLoginService::build_application_started_payload(const Reported& data) const {
  const SystemInfo& host = *system_info_;
  return {{"appGeneration", host.app_generation},
          {"appVersion", host.app_version.to_string()},
          {"eventTime", event_time()},
          {"eventType", "application_started"},
          {"cpuModel", host.cpu.model},
          {"machineId", host.machine.name},
          {"metadata", ""},
          {"osDetails", os_details(host)},
          {"sysDomainName", host.user.domain_name},
          {"userName", get_optional_string(data, "username")},
          {"userDomainName", host.user.domain_name},
          {"availableMemory", std::to_string(host.memory.kibibytes)},
          {"deviceType", "PC"},
          {"processorBrand", host.cpu.vendor},
          {"processor", host.cpu.model},
          {"modelType", "Unknown"}};
}

PreLoginService::Payload PreLoginService::build_application_exit_payload(const Reported& data) const {
  const SystemInfo& host = *system_info_;
  const UserContext user = user_context();
  return {{"appGeneration", host.app_generation},
          {"appVersion", host.app_version.to_string()},
          {"eventTime", event_time()},
          {"eventType", "application_exit"},
          {"machineId", host.machine.name},
          {"osDetails", os_details(host)},
          {"userName", host.user.user_name},
          {"processor", host.cpu.model},
          {"modelType", first_known(get_optional_string(data, "model_type"), user.model_type)},
          {"productType", first_known(get_optional_string(data, "product_type"), user.product_type)},
          {"terminateReason", get_optional_string(data, "terminate_reason")},
          {"groupId", user.group_id},
          {"userId", user.user_id}};
}

std::string PreLoginService::event_time() const {
  return times::to_text(times::Instant::from(clock_.wall_now()), {.numeric_zero = true});
}

// ---- The user

void PreLoginService::set_model_type(std::string model_type) {
  const std::lock_guard lock(mutex_);
  context_.model_type = std::move(model_type);
}

void PreLoginService::set_product_type(std::string product_type) {
  const std::lock_guard lock(mutex_);
  context_.product_type = std::move(product_type);
}

PreLoginService::UserContext PreLoginService::user_context() const {
  const std::lock_guard lock(mutex_);
  return context_;
}

}  // namespace talvo_sdk::telemetry
