// The files that are to be downloaded, and which of them comes next. Whoever uses it guards it with a lock.
#pragma once

#include <any>
#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

#include "utils/download/downloader.h"

namespace talvo_sdk::download {

struct DownloadItem {
  std::string download_url;
  std::filesystem::path destination_path;
  Check check = {};
  std::string id;         // what events and the log call the item
  std::string queue_key;  // items with the same key are one thing in different versions
  std::string version;
  std::uint8_t priority = 0;  // the higher goes first
  std::any subject = {};      // what the file is to its owner, who gets it back with the completion
};

enum class DownloadState : std::uint8_t { Pending, Downloading, Failed };

struct DownloadQueueItem {
  DownloadItem item;
  // No two entries ever have the same. By it a download that ends finds its own entry, and never the one that
  // has taken its place.
  std::uint64_t number = 0;
  DownloadState state = DownloadState::Pending;
  int retry_count = 0;
  bool has_waited = false;       // since its link came, which may have expired by now
  std::string error = {};        // why it has Failed
  std::stop_source cancel = {};  // ends its download
};

// Holds at most one entry for each key. Pointers to entries are good until the next one is added or removed.
class DownloadQueue {
 public:
  // Takes the place of another version or file, whose download is cancelled, and of an entry that has failed.
  // Adds nothing when the same file of this version is waiting or under way, or when another key brings the
  // file. That entry then takes the new link, because signed ones expire, and the new check, and has all its
  // tries before it.
  void add(DownloadItem item);

  // The pending entry of the highest priority, among equals the oldest. Null when none is pending.
  DownloadQueueItem* next();
  // Notes that the pending entries have to wait, for the window or while another file comes.
  void let_wait();
  DownloadQueueItem* find(std::uint64_t number);
  // False when the entry has gone already.
  bool remove(std::uint64_t number);
  // Gives the number of entries that there were.
  std::size_t clear();

 private:
  void drop_replaced(DownloadQueueItem& existing, const DownloadItem& item);

  std::vector<DownloadQueueItem> entries_;  // the oldest first
  std::uint64_t last_number_ = 0;
};

// An item in the log: `'"OB-NC"' v"3.0"`.
std::string log_name(const DownloadItem& item);

}  // namespace talvo_sdk::download
