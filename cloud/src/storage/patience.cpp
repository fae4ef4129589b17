// What the connections to one database have in common, found by its path.
#include "storage/patience.h"

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

namespace talvo_sdk::storage {
namespace {

// SQLite's own waiting looks every tenth of a second in the end, and so finds no gap between busy writers.
constexpr std::chrono::milliseconds kLongest{5000};
constexpr std::chrono::milliseconds kStep{5};

// Never destroyed, since a host may exit while the SDK's threads run.
std::atomic<bool>& lost_patience(const std::filesystem::path& database) {
  static std::mutex mutex;
  static auto& databases = *new std::map<std::string, std::atomic<bool>>;
  const std::lock_guard lock(mutex);
  return databases[database.native()];
}

}  // namespace

Patience::Patience(const std::filesystem::path& database, std::stop_token stop)
    : stop_(std::move(stop)), lost_(lost_patience(database)) {}

bool Patience::sleep(int looks) {
  if (looks >= kLongest / kStep) lost_ = true;
  if (lost_ || stop_.stop_requested()) return false;
  std::this_thread::sleep_for(kStep);
  return true;
}

}  // namespace talvo_sdk::storage
