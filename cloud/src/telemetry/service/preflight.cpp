// Preflight: the older account service names the address for telemetry only after a login. Until then events
// wait in a table of their own, from which they are moved on or dropped.
#include <fmt/format.h>

#include <string_view>
#include <utility>

#include "proxy/proxy_manager.h"
#include "storage/sqlite_storage.h"
#include "telemetry/resiliency/table_row.h"
#include "telemetry/service/event_store.h"
#include "telemetry/service/log.h"
#include "telemetry/service/telemetry_service.h"

namespace talvo_sdk::telemetry {
namespace {

using Result = TelemetryTrait::Result;
using storage::SqliteStorage;
using types::enums::Environment;

constexpr char kPreflightTable[] = "appinsights_preflight";
constexpr char kPromotedTable[] = "appinsights_events";

// Never resolves, so an event that is sent synchronously ends up in the table like the others.
constexpr char kPlaceholderUrl[] = "https://preflight.invalid/v2/track";

template <typename Error>
Result explained(std::string_view failure, const Expected<void, Error>& done) {
  if (!done) return initialization_error(fmt::format("{}: {}", failure, done.error().text()));
  return {};
}

// Another SDK on the same directory may have promoted or discarded first. Then the table is empty.
Expected<void, storage::StorageError> copy_preflight_rows(SqliteStorage& database) {
  return create_retry_table(database, kPreflightTable).and_then([&] {
    return copy_retry_rows(database, kPreflightTable, kPromotedTable);
  });
}

// All rows move or none: closing the connection rolls back what was not committed. The transaction takes the write
// lock at once, since SQLite doesn't let one wait for it that has read already.
Result move_preflight_rows(const std::filesystem::path& directory, const std::stop_token& stop) {
  const auto opened = SqliteStorage::open(directory, stop);
  if (!opened) return initialization_error("Failed to open database for promotion: " + opened.error().text());
  SqliteStorage& database = **opened;
  return explained("Failed to begin promotion transaction", database.execute_raw("BEGIN IMMEDIATE"))
      .and_then([&] {
        return explained("Failed to create target table", create_retry_table(database, kPromotedTable));
      })
      .and_then([&] { return explained("Failed to copy preflight events", copy_preflight_rows(database)); })
      .and_then(
          [&] { return explained("Failed to drop preflight table", database.drop_table(kPreflightTable)); })
      .and_then(
          [&] { return explained("Failed to commit promotion transaction", database.commit_transaction()); });
}

}  // namespace

void TelemetryService::set_config_directory(std::filesystem::path directory) {
  const std::lock_guard lock(mutex_);
  config_directory_ = std::move(directory);
}

std::optional<std::filesystem::path> TelemetryService::config_directory() const {
  const std::lock_guard lock(mutex_);
  return config_directory_;
}

Result TelemetryService::initialize_preflight(std::filesystem::path directory, std::string client_name,
                                              Environment environment) {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  if (initialized_) {
    log.debug("Service already initialized, skipping preflight initialization");
    return initialization_error("Service already initialized");
  }
  directory = config_directory().value_or(directory);
  log.info("Initializing telemetry service in preflight mode at: {}", directory.native());
  const auto sender = TelemetrySender::build(
      {.url = kPlaceholderUrl, .system_info = system_info_, .agent_state = agent_, .use_plain_json = false});
  if (!sender) return Unexpected<TelemetryError>(sender.error());
  set_config(ImmutableConfig{std::move(client_name), *sender, environment});
  set_config_directory(directory);
  start_storing({directory, kPreflightTable}, kUsualMaxEventAge);
  store()->write_down();  // opens the table, since the worker rests until the promotion
  preflight_ = true;
  worker_.start();
  initialized_ = true;
  log.info("Telemetry service initialized in preflight mode");
  return {};
}

// New events go to the promoted table before the old ones are moved, and the worker rests until both are there.
Result TelemetryService::promote_preflight(std::string url, Environment environment,
                                           std::optional<std::string> instrumentation_key) {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  if (!preflight_) return initialization_error("Service is not in preflight mode");
  const auto directory = config_directory();
  if (!directory) return initialization_error("No config directory stored for promotion");
  log.info("Promoting preflight events with URL: {}", http::without_secrets(url));

  Result promoted =
      set_target(url, environment, instrumentation_key)
          .and_then([&] {
            return explained("Failed to create normal storage", store()->open({*directory, kPromotedTable}));
          })
          .and_then([&] { return move_preflight_rows(*directory, delivery_.storing_token()); });
  if (!promoted) return promoted;
  log.info("Preflight events promoted to appinsights_events table");
  preflight_ = false;
  worker_.wake();
  log.info("Preflight promotion complete, telemetry service is now active");
  return {};
}

Result TelemetryService::discard_preflight() {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  if (!preflight_) return {};
  stop_worker();
  const auto directory = config_directory();
  if (!directory) return initialization_error("No config directory for preflight discard");
  const auto database = SqliteStorage::open(*directory, delivery_.storing_token());
  if (!database) {
    return initialization_error("Failed to open database for preflight discard: " + database.error().text());
  }

  const std::lock_guard lock(storage_mutex_);  // an event stored meanwhile would bring the table back
  if (const auto dropped = (*database)->drop_table(kPreflightTable); !dropped) {
    log.warn("Failed to drop preflight table: {} (may already be gone)", dropped.error().text());
  }
  store_->forget_what_is_in_memory();
  store_.reset();
  initialized_ = false;
  preflight_ = false;
  log.info("Preflight events discarded");
  return {};
}

Result TelemetryService::update_telemetry_config(std::string url, Environment environment,
                                                 std::optional<std::string> instrumentation_key) {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  if (!initialized_) return initialization_error("Service is not initialized");
  if (preflight_)
    return initialization_error("Service is still in preflight mode; use promote_preflight instead");
  log.info("Updating telemetry config with URL: {}", http::without_secrets(url));
  if (Result set = set_target(url, environment, instrumentation_key); !set) return set;
  worker_.wake();
  log.info("Telemetry config updated to new URL: {}", http::without_secrets(url));
  return {};
}

Result TelemetryService::set_target(const std::string& url, Environment environment,
                                    const std::optional<std::string>& instrumentation_key) {
  return TelemetrySender::build(
             {.url = url,
              .system_info = system_info_,
              .proxy = proxy::ProxyManager::instance().resolve_for(url),
              .instrumentation_key = instrumentation_key.value_or(delivery_.services().instrumentation_key),
              .agent_state = agent_,
              .use_plain_json = false})
      .map([&](std::shared_ptr<const TelemetrySender> sender) {
        store()->set_http_client(sender);
        set_config(ImmutableConfig{config()->client_name, std::move(sender), environment});
      });
}

}  // namespace talvo_sdk::telemetry
