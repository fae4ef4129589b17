// The two functions with which the engine half begins.
#include <fmt/format.h>

#include <cstdio>
#include <exception>

#include "bridge/conversions.h"
#include "bridge/talvo_sdk.h"
#include "sdk/log.h"
#include "sdk/sdk_impl.h"
#include "services/services.h"
#include "user/service/user_service.h"
#include "utils/json/json.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::xlink {
namespace {

using system_info::SystemInfo;

const logging::Logger bridge_log("talvo_sdk::bridge");

// Without a log the SDK works all the same.
void start_log(const types::structs::SdkInitConfig& config) {
  bridge_log.info("TalvoSDK: Creating SDK instance (env={})", json::debug(config.env));
  if (const auto started = logging::init_logging(config.logs_dir); !started) {
    fmt::print(stderr, "SdkImpl: Failed to initialize tracing logging: {}: {}\n", config.logs_dir,
               started.error());
  }
  sdk::log.info("Initializing with version:'{}' env:'{}' logs_dir:'{}' config_dir:'{}' model_dir:'{}'",
                TALVO_VERSION, json::debug(config.env), config.logs_dir, config.config_dir, config.model_dir);
}

}  // namespace

Expected<std::unique_ptr<TalvoSDK>, std::string> new_sdk(SdkInitConfig init) try {
  const auto services = services::ServiceTable::load();
  if (!services) return Unexpected<std::string>(services.error());
  const types::structs::SdkInitConfig config = bridge::from_bridge(std::move(init));
  start_log(config);
  return std::make_unique<sdk::SdkImpl>(
      config, *services,
      [&](tasks::Runtime& runtime, telemetry::Delivery& delivery, messaging::Sender sender) {
        const auto system = std::make_shared<const SystemInfo>(SystemInfo::gather(TALVO_VERSION));
        const user::Directories directories{config.config_dir, config.model_dir, config.dyn_models_dir};
        return std::make_unique<user::UserService>(runtime, delivery, config.env, *services, directories,
                                                   system, std::move(sender));
      });
} catch (const std::exception& error) {
  return Unexpected<std::string>(error.what());
}

void log(LogLevel level, std::string_view message) {
  bridge_log.text(level <= LogLevel::Error ? static_cast<logging::Level>(level) : logging::Level::Error,
                  message);
}

}  // namespace talvo_sdk::xlink
