// What becomes of an item that meets an earlier one, and the order of the entries.
#include "utils/download/download_queue.h"

#include <algorithm>

#include "utils/download/log.h"
#include "utils/json/json.h"

namespace talvo_sdk::download {
namespace {

std::string state_text(const DownloadQueueItem& entry) {
  if (entry.state == DownloadState::Failed) return fmt::format("Failed({})", json::debug(entry.error));
  return entry.state == DownloadState::Pending ? "Pending" : "Downloading";
}

}  // namespace

std::string log_name(const DownloadItem& item) {
  return fmt::format("'{}' v{}", json::debug(item.id), json::debug(item.version));
}

void DownloadQueue::add(DownloadItem item) {
  // Refers to the item itself, so both searches have to come before the item is moved from. A
  // failed entry doesn't count as bringing its file.
  const auto brings_file = [&](const DownloadQueueItem& entry) {
    return entry.state != DownloadState::Failed && entry.item.destination_path == item.destination_path;
  };
  const auto existing = std::ranges::find_if(
      entries_, [&](const DownloadQueueItem& entry) { return entry.item.queue_key == item.queue_key; });
  if (existing != entries_.end()) {
    const bool stays = existing->item.version == item.version && brings_file(*existing);
    // This erases the entry, so the iterator must not be used afterwards.
    if (!stays) drop_replaced(*existing, item);
  }
  // Searches again by path, over all keys. A match keeps its own key, version and priority, so
  // adding B with priority 9 doesn't lift a waiting B of priority 1.
  const auto same_file = std::ranges::find_if(entries_, brings_file);
  if (same_file != entries_.end()) {
    manager_log.debug("Item {} already in queue. Skipping.", log_name(item));
    same_file->item.download_url = std::move(item.download_url);
    same_file->item.check = std::move(item.check);
    // A try that is under way goes on with its own copy of the item. The new link and the fresh
    // count serve the try after it.
    same_file->retry_count = 0;
    same_file->has_waited = false;
    return;
  }
  manager_log.info("Adding item {} to queue with priority {}", log_name(item), item.priority);
  // Numbers start at 1 and go on after clear(), so a download from before a clear can't match an
  // entry added later.
  entries_.push_back({std::move(item), ++last_number_});
}

void DownloadQueue::drop_replaced(DownloadQueueItem& existing, const DownloadItem& item) {
  if (existing.item.version == item.version && existing.state == DownloadState::Failed) {
    manager_log.debug("Item {} previously failed. Re-queuing.", log_name(item));
  }
  manager_log.debug("Found existing item {} (state: {}). New version: {}", log_name(existing.item),
                    state_text(existing), json::debug(item.version));
  if (existing.state == DownloadState::Downloading) {
    manager_log.info("Item '{}' is currently downloading. Cancelling for new version {}...",
                     json::debug(item.id), json::debug(item.version));
    // Must come before the removal, which destroys this entry. The processor's copy shares the
    // stop state and so learns of it.
    existing.cancel.request_stop();
  }
  remove(existing.number);
}

DownloadQueueItem* DownloadQueue::next() {
  DownloadQueueItem* best = nullptr;
  for (DownloadQueueItem& entry : entries_) {
    if (entry.state != DownloadState::Pending) continue;
    // Only a strictly higher priority replaces the best so far, which keeps the oldest among
    // equals. Priorities 1, 3, 1 give the second entry, then the first, then the third.
    if (!best || entry.item.priority > best->item.priority) best = &entry;
  }
  return best;
}

void DownloadQueue::let_wait() {
  for (DownloadQueueItem& entry : entries_) {
    // An entry under way is left out, since its try has already begun.
    if (entry.state == DownloadState::Pending) entry.has_waited = true;
  }
}

DownloadQueueItem* DownloadQueue::find(std::uint64_t number) {
  const auto entry = std::ranges::find(entries_, number, &DownloadQueueItem::number);
  return entry == entries_.end() ? nullptr : &*entry;
}

bool DownloadQueue::remove(std::uint64_t number) {
  return std::erase_if(entries_, [number](const auto& entry) { return entry.number == number; }) > 0;
}

std::size_t DownloadQueue::clear() {
  // The count includes failed entries and one under way, not just those still waiting.
  return std::exchange(entries_, {}).size();
}

}  // namespace talvo_sdk::download
