// See patience.h.
#include "storage/patience.h"

#include <chrono>
#include <thread>
#include <utility>

namespace talvo_sdk::storage {
namespace {

using std::chrono::steady_clock;

// SQLite's own waiting looks every tenth of a second in the end, and so finds no gap between busy writers.
constexpr std::chrono::milliseconds kLongest{5000};
constexpr std::chrono::milliseconds kStep{5};

// Far longer than another writer needs for its rows. Whoever holds the lock until then may keep it for long.
constexpr std::chrono::milliseconds kMoment{400};

thread_local Haste* haste = nullptr;

}  // namespace

Patience::Patience(DatabaseUse& use, std::stop_token stop) : use_(use), stop_(std::move(stop)) {}

// On a busy machine a step takes far longer than it should, so the time is measured.
bool Patience::sleep(int looks) {
  if (looks == 0) slept_ = {};
  if (slept_ >= kLongest) use_.patience_is_lost = true;
  if (use_.patience_is_lost || stop_.stop_requested() || (haste && haste->gives_up(slept_))) return false;
  const auto start = steady_clock::now();
  std::this_thread::sleep_for(kStep);
  slept_ += steady_clock::now() - start;
  return true;
}

Haste::Haste(std::stop_token stop) : stop_(std::move(stop)) {
  haste = this;
}

Haste::~Haste() {
  haste = nullptr;
}

bool Haste::gives_up(steady_clock::duration slept) {
  gave_up_ = gave_up_ || (stop_.stop_requested() && slept >= kMoment);
  return gave_up_;
}

}  // namespace talvo_sdk::storage
