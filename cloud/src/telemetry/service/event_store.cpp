// Where an event goes, and its way from the memory to the table.
#include "telemetry/service/event_store.h"

#include <chrono>
#include <new>
#include <utility>

#include "storage/patience.h"
#include "telemetry/resiliency/pass_lock.h"
#include "telemetry/resiliency/sqlite_store.h"
#include "telemetry/service/log.h"

namespace talvo_sdk::telemetry {
namespace {

// Each try is logged, and a directory that the user may not write stays as it is.
constexpr std::chrono::minutes kNextTry{1};

}  // namespace

EventStore::EventStore(Delivery& delivery, std::optional<Table> table, ResiliencyManager::Settings settings,
                       std::shared_ptr<const TelemetrySender> sender)
    : delivery_(delivery),
      next_try_(delivery.clock().now()),
      table_(std::move(table)),
      settings_(std::move(settings)),
      sender_(std::move(sender)),
      in_memory_(std::make_unique<MemoryStorage>(delivery.clock()), delivery.clock(), settings_),
      memory_(static_cast<MemoryStorage&>(in_memory_.storage())) {
  in_memory_.set_http_client(sender_);
}

EventStore::~EventStore() {
  try {
    if (memory_.oldest()) move_to_table();
  } catch (const std::bad_alloc&) {
    log.text(logging::Level::Error, "No memory to write the last events down");
  }
}

EventStore::Result EventStore::open(Table table) {
  auto storage = ResiliencySqliteStorage::open(table.directory, table.name, delivery_.clock(),
                                               delivery_.storing_token());
  if (!storage) return Unexpected<ResiliencyError>(std::move(storage.error()));
  if (Result ready = (*storage)->initialize(); !ready) return ready;

  const std::lock_guard lock(mutex_);
  settings_.lock_file = PassLock::file_for(table.directory, table.name);
  on_disk_ = std::make_shared<ResiliencyManager>(std::move(*storage), delivery_.clock(), settings_);
  on_disk_->set_http_client(sender_);
  table_ = std::move(table);
  return {};
}

EventStore::Result EventStore::store(const StoredTelemetryEvent& event) {
  const std::lock_guard lock(mutex_);
  if (on_disk_) {
    Result stored = on_disk_->storage().store_event(event);
    if (stored) return stored;
    log.warn("The database refuses an event, which waits in memory: {}", stored.error().text());
  }
  delivery_.note_storing_in_memory();
  return memory_.store_event(event);
}

// ---- From memory to the table

// Once the SDK's end has begun, there is no time to wait for a program that keeps the database locked: the last events
// leave from memory.
void EventStore::write_down() {
  const storage::Haste haste(delivery_.ending_token());
  const tasks::Clock& clock = delivery_.clock();
  if (clock.now() >= next_try_ && !move_to_table()) next_try_ = clock.after(kNextTry);
}

// False when the table isn't to be had, or refuses an event.
bool EventStore::move_to_table() {
  if (!ensure_open()) return false;
  const auto on_disk = this->on_disk();
  while (const auto event = on_disk ? memory_.oldest() : std::nullopt) {
    if (const Result stored = on_disk->storage().store_event(*event); !stored) {
      log.warn("The database refuses the events in memory: {}", stored.error().text());
      return false;
    }
    (void)memory_.delete_event(event->id);
  }
  return true;
}

bool EventStore::ensure_open() {
  std::unique_lock lock(mutex_);
  if (on_disk_ || !table_) return true;
  const Table table = *table_;
  lock.unlock();
  const Result opened = open(table);
  if (!opened) log.error("Failed to create SQLite storage: {}", opened.error().text());
  return opened.has_value();
}

// ---- Delivery

Expected<bool, ResiliencyError> EventStore::process_pending_events(const PassStop& stop) {
  auto ran = in_memory_.process_pending_events(stop);
  const auto on_disk = this->on_disk();
  return ran && on_disk ? on_disk->process_pending_events(stop) : ran;
}

void EventStore::set_http_client(std::shared_ptr<const TelemetrySender> sender) {
  const std::lock_guard lock(mutex_);
  in_memory_.set_http_client(sender);
  if (on_disk_) on_disk_->set_http_client(sender);
  sender_ = std::move(sender);
}

void EventStore::set_client_id(std::string client_id) {
  const std::lock_guard lock(mutex_);
  in_memory_.set_client_id(client_id);
  if (on_disk_) on_disk_->set_client_id(client_id);
  settings_.client_id = std::move(client_id);
}

std::shared_ptr<ResiliencyManager> EventStore::on_disk() const {
  const std::lock_guard lock(mutex_);
  return on_disk_;
}

}  // namespace talvo_sdk::telemetry
