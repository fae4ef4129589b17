// Start and end of a telemetry service and of its worker.
#include <chrono>
#include <utility>

#include "proxy/proxy_manager.h"
#include "telemetry/service/event_store.h"
#include "telemetry/service/log.h"
#include "telemetry/service/telemetry_service.h"

namespace talvo_sdk::telemetry {
namespace {

using Result = TelemetryTrait::Result;

// A slow server would otherwise hold `shutdown` for some seconds with each stored event.
constexpr std::chrono::seconds kLongestLastPass{10};

}  // namespace

TelemetryService::TelemetryService(Delivery& delivery,
                                   std::shared_ptr<const system_info::SystemInfo> system_info)
    : delivery_(delivery),
      system_info_(std::move(system_info)),
      agent_(std::make_shared<AgentSlot>()),
      worker_(delivery, [this](const PassStop& stop) { return run_pass(stop); }) {}

// Despite the wording no event is made: the SDK's exit is reported once, by the pre-login service.
TelemetryService::~TelemetryService() {
  if (!initialized_ || !worker_.is_started() || delivery_.is_ending()) return;
  log.warn("TelemetryService dropped without proper shutdown, sending ApplicationExitEvent");
  log.warn("ApplicationExitEvent created in Drop - consider using proper shutdown instead");
}

// ---- Start

Result TelemetryService::initialize(TelemetryServiceConfig config) {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  if (initialized_) {
    log.warn("Service already initialized, skipping initialization");
    return initialization_error("Service already initialized");
  }
  const auto sender = TelemetrySender::build(
      {.url = config.url,
       .system_info = system_info_,
       .connect_timeout_secs = config.connect_timeout_secs,
       .timeout_secs = config.timeout_secs,
       .user_agent = config.user_agent,
       .proxy = config.proxy ? config.proxy : proxy::ProxyManager::instance().resolve_for(config.url),
       .instrumentation_key = delivery_.services().instrumentation_key,
       .agent_state = agent_,
       .header_provider = config.header_provider,
       .request_override = config.request_override,
       .needs_token = config.needs_token,
       .is_billed = config.is_billed,
       .use_plain_json = config.plain_json});
  if (!sender) return Unexpected<TelemetryError>(sender.error());
  set_config(ImmutableConfig{config.client_name, *sender, config.environment});

  const auto& [directory, table] = config.storage;
  start_storing({directory, table.value_or(config.table_name)},
                directory ? config.max_event_age.value_or(kUsualMaxEventAge) : kUsualMaxEventAge);
  // Without a thread the events are stored all the same, and a restart may find one.
  if (!worker_.start()) store()->write_down();
  initialized_ = true;
  log.info("Telemetry service initialization complete");
  return {};
}

void TelemetryService::start_storing(const TelemetryStorageConfig& place,
                                     std::chrono::seconds max_event_age) {
  std::optional<EventStore::Table> table;
  if (place.directory) {
    table = {*place.directory, place.table_name.value()};
    log.info("Initializing telemetry service with SQLite storage at: {}, table: {}",
             table->directory.native(), table->name);
  } else {
    log.info("Initializing telemetry service with memory storage");
  }
  const ImmutableConfig current = *config();
  auto store = std::make_shared<EventStore>(delivery_, std::move(table),
                                            ResiliencyManager::Settings{current.client_name, max_event_age},
                                            current.sender);
  const std::lock_guard lock(storage_mutex_);
  store_.swap(store);
}

// ---- The worker

// While the SDK ends there is no time to wait for the database before the delivery.
bool TelemetryService::run_pass(const PassStop& stop) {
  if (preflight_) return true;
  const auto store = this->store();
  if (!store) {
    log.error("No resiliency manager available");
    return true;
  }
  if (!delivery_.is_ending()) store->write_down();
  const auto ran = store->process_pending_events(stop);
  if (!ran) log.error("Failed to process pending events: {}", json::debug(ran.error()));
  return ran.value_or(true);
}

// The server may have taken a request whose reply isn't here yet. Cut off, its event would come twice.
void TelemetryService::stop_background_worker(tasks::Clock::Time deadline) {
  if (delivery_.is_ending()) return;
  const std::lock_guard lifecycle(lifecycle_mutex_);
  worker_.finish(deadline);
  if (!delivery_.is_ending()) stop_worker();
}

void TelemetryService::stop_worker() {
  if (!worker_.is_started()) return;
  worker_.stop();
  log.debug("Background worker aborted for shutdown");
}

void TelemetryService::restart_background_worker() {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  if (!initialized_) {
    log.debug("Cannot restart worker - service not initialized");
  } else if (worker_.is_started()) {
    log.debug("Background worker already running, skip restart");
  } else if (worker_.start()) {
    log.info("Background worker restarted");
  } else {
    log.error("Failed to restart background worker: no thread for it");
  }
}

// ---- End

// The last pass runs on the worker, where the deadline can cut it off.
Result TelemetryService::shutdown() {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  const tasks::Clock::Time deadline = delivery_.clock().after(kLongestLastPass);
  if (const Result queued = application_exit("shutdown"); !queued) {
    log.warn("Failed to send ApplicationExitEvent during shutdown: {}", json::debug(queued.error()));
  }
  if (initialized_ && !worker_.is_started()) worker_.start();
  worker_.await_pass(deadline);
  worker_.stop();

  initialized_ = false;
  preflight_ = false;
  set_config(std::nullopt);
  std::shared_ptr<EventStore> store;
  const std::lock_guard lock(storage_mutex_);
  store_.swap(store);
  return {};
}

// ---- What the mutexes guard

std::optional<TelemetryService::ImmutableConfig> TelemetryService::config() const {
  const std::lock_guard lock(mutex_);
  return config_;
}

void TelemetryService::set_config(std::optional<ImmutableConfig> config) {
  const std::lock_guard lock(mutex_);
  config_.swap(config);
}

std::shared_ptr<EventStore> TelemetryService::store() const {
  const std::lock_guard lock(storage_mutex_);
  return store_;
}

void TelemetryService::set_client_id(std::string client_id) {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  if (auto changed = config()) {
    changed->client_name = client_id;
    set_config(std::move(changed));
  }
  if (const auto store = this->store()) store->set_client_id(std::move(client_id));
}

}  // namespace talvo_sdk::telemetry
