// Rows in the order of their age, so that neither the oldest nor the expired ones need a search.
#include "telemetry/resiliency/memory_storage.h"

#include <algorithm>
#include <iterator>
#include <new>

namespace talvo_sdk::telemetry {
namespace {

template <typename T>
using Result = ResiliencyStorage::Result<T>;
using Event = ResiliencyStorage::Event;
using Events = ResiliencyStorage::Events;

// About a megabyte of usual events: half a day of those that come every minute.
constexpr std::size_t kMostEvents = 1000;

Unexpected<ResiliencyError> not_found(const std::string& id) {
  return Unexpected<ResiliencyError>({ResiliencyError::EventNotFound, id});
}

}  // namespace

Result<void> MemoryStorage::close() {
  const std::lock_guard lock(mutex_);
  by_id_.clear();
  rows_.clear();
  return {};
}

Result<void> MemoryStorage::store_event(const StoredTelemetryEvent& event) {
  const std::lock_guard lock(mutex_);
  if (rows_.size() >= kMostEvents && !by_id_.contains(event.id)) {
    return Unexpected<ResiliencyError>({ResiliencyError::StorageError, "Too many events wait in memory"});
  }
  insert(event);
  return {};
}

Result<Event> MemoryStorage::get_next_event_for_processing(const std::string& client_id) {
  const std::lock_guard lock(mutex_);
  const auto row = oldest_due(client_id);
  if (row == rows_.end()) return Event();
  row->second.last_attempt_at = now();
  return row->second;
}

Result<void> MemoryStorage::update_event_status(const StoredTelemetryEvent& event) {
  const std::lock_guard lock(mutex_);
  const auto entry = by_id_.find(event.id);
  if (entry == by_id_.end()) return not_found(event.id);
  if (entry->second->first == event.created_at) {
    entry->second->second = event;  // keeps its place among rows of the same age
  } else {
    insert(event);
  }
  return {};
}

Result<void> MemoryStorage::delete_event(const std::string& id) {
  const std::lock_guard lock(mutex_);
  const auto entry = by_id_.find(id);
  if (entry == by_id_.end()) return not_found(id);
  erase(entry->second);
  return {};
}

Result<void> MemoryStorage::try_delete_event(const std::string& id) {
  const std::lock_guard lock(mutex_);
  return by_id_.contains(id) ? Result<void>() : not_found(id);
}

Result<std::uint64_t> MemoryStorage::delete_expired_events(const std::string& client_id,
                                                           std::chrono::seconds max_age) {
  return cut_off(max_age).map([&](times::Instant time) {
    const std::lock_guard lock(mutex_);
    return erase_where(rows_.lower_bound(time),
                       [&](const auto& event) { return event.client_id == client_id; });
  });
}

Result<Event> MemoryStorage::get_next_pending_event(const std::string& client_id) {
  const std::lock_guard lock(mutex_);
  const auto row = oldest_due(client_id);
  return row == rows_.end() ? Event() : row->second;
}

Result<Events> MemoryStorage::get_pending_events(const std::string& client_id) {
  const std::lock_guard lock(mutex_);
  Events due;
  for (const auto& [created_at, event] : rows_) {
    if (event.client_id == client_id && event.is_ready_for_retry(now())) due.push_back(event);
  }
  return due;
}

Result<bool> MemoryStorage::has_pending_events(const std::string& client_id) {
  const std::lock_guard lock(mutex_);
  return oldest_due(client_id) != rows_.end();
}

Result<std::uint64_t> MemoryStorage::count_pending_events(const std::string& client_id) {
  return get_pending_events(client_id).map([](const Events& due) { return due.size(); });
}

Result<Events> MemoryStorage::get_expired_events(const std::string& client_id, std::chrono::seconds max_age) {
  return cut_off(max_age).map([&](times::Instant time) {
    const std::lock_guard lock(mutex_);
    Events expired;
    for (const auto& [created_at, event] : rows_) {
      if (event.client_id == client_id && created_at < time) expired.push_back(event);
    }
    return expired;
  });
}

Result<Event> MemoryStorage::get_event_by_id(const std::string& id) {
  const std::lock_guard lock(mutex_);
  const auto entry = by_id_.find(id);
  return entry == by_id_.end() ? Event() : entry->second->second;
}

Event MemoryStorage::oldest() {
  const std::lock_guard lock(mutex_);
  return rows_.empty() ? Event() : rows_.begin()->second;
}

Result<std::uint64_t> MemoryStorage::cleanup_old_events(std::uint64_t hours) {
  return cut_off_in_hours(hours).map([&](times::Instant time) {
    const std::lock_guard lock(mutex_);
    return erase_where(rows_.upper_bound(time), [](const auto& event) {
      return event.status == EventStatus::Succeeded || event.status == EventStatus::Failed;
    });
  });
}

void MemoryStorage::insert(const StoredTelemetryEvent& event) {
  if (const auto former = by_id_.find(event.id); former != by_id_.end()) erase(former->second);
  const auto row = rows_.emplace(event.created_at, event);
  try {
    by_id_.emplace(event.id, row);
  } catch (const std::bad_alloc&) {
    rows_.erase(row);
    throw;
  }
}

MemoryStorage::Rows::iterator MemoryStorage::erase(Rows::iterator row) {
  by_id_.erase(row->second.id);
  return rows_.erase(row);
}

MemoryStorage::Rows::iterator MemoryStorage::oldest_due(const std::string& client_id) {
  return std::ranges::find_if(rows_, [&, time = now()](const Rows::value_type& row) {
    return row.second.client_id == client_id && row.second.is_ready_for_retry(time);
  });
}

// Looks at the rows before `end`.
template <typename Condition>
std::uint64_t MemoryStorage::erase_where(Rows::iterator end, const Condition& condition) {
  const std::size_t before = rows_.size();
  for (auto row = rows_.begin(); row != end;) row = condition(row->second) ? erase(row) : std::next(row);
  return before - rows_.size();
}

}  // namespace talvo_sdk::telemetry
