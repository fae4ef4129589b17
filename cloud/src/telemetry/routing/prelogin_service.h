// What the SDK reports without a login: that it was installed, has started, and ends. The events name the machine
// and the account on it, and go to the event service without a token.
//
//   PreLoginService prelogin(delivery, environment, config_dir, system_info);
//   prelogin.try_send(TelemetryEventType::ApplicationStart, R"({"data":{"username":"ann"}})", stop);
//
// Nothing touches the disk or the network before the first such event. Any thread may use it.
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "telemetry/routing/event_data.h"
#include "telemetry/service/delivery.h"
#include "telemetry/service/telemetry_trait.h"
#include "types/enums.h"
#include "utils/json/json.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::telemetry {

class PreLoginService {
 public:
  PreLoginService(Delivery& delivery, types::enums::Environment environment, std::filesystem::path config_dir,
                  std::shared_ptr<const system_info::SystemInfo> system_info);

  // Takes ApplicationStart, ApplicationExit and the CustomEvent "InstallSuccessEvent", and returns whether the
  // event was one of these. A failure is only logged. The exit is sent synchronously, the others are queued.
  bool try_send(types::enums::TelemetryEventType type, std::string_view json, const std::stop_token& stop);

  // For an exit event that doesn't name them itself.
  void set_model_type(std::string model_type);
  void set_product_type(std::string product_type);

 private:
  using Result = TelemetryTrait::Result;
  using Payload = json::Members<std::string>;

  // The two ids stay empty; the event service wants their keys all the same.
  struct UserContext {
    std::string user_id;
    std::string group_id;
    std::string model_type;
    std::string product_type;
  };

  Result ensure_initialized();
  Result queue(const Payload& payload);
  Result send_at_once(const Payload& payload, const std::stop_token& stop);

  Payload build_install_success_payload(const Reported& data) const;
  Payload build_application_started_payload(const Reported& data) const;
  Payload build_application_exit_payload(const Reported& data) const;
  std::string event_time() const;
  UserContext user_context() const;

  const tasks::Clock& clock_;
  const std::shared_ptr<const system_info::SystemInfo> system_info_;
  const TelemetryServiceConfig config_;
  const std::shared_ptr<TelemetryTrait> service_;

  mutable std::mutex mutex_;  // guards the context
  UserContext context_;
};

}  // namespace talvo_sdk::telemetry
