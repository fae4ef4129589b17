// How long this process waits while others hold the lock of a database or of its folder: up to five seconds.
//
// Once somebody has waited in vain, nobody else waits for that database, until something has been written to it
// again. A login, whose every step may need the database, would otherwise take that long with each of them.
#pragma once

#include <chrono>
#include <stop_token>

#include "storage/database_use.h"

namespace talvo_sdk::storage {

class Patience {
 public:
  // Once the token has fired, nobody who has this object waits.
  Patience(DatabaseUse& use, std::stop_token stop);

  // Between two looks at a lock: sleeps for a moment, and returns whether another look is worth it. `looks` tells
  // how many there were.
  bool sleep(int looks);

  void tell_that_something_was_written() { use_.patience_is_lost = false; }

 private:
  DatabaseUse& use_;
  const std::stop_token stop_;
  std::chrono::steady_clock::duration slept_{};  // since the first look
};

// As long as this lives, its thread waits for no lock for more than a moment once the token has fired, and for none at
// all after it has given up.
class Haste {
 public:
  explicit Haste(std::stop_token stop);
  ~Haste();
  Haste(const Haste&) = delete;
  Haste& operator=(const Haste&) = delete;

  // For Patience: whether so long a wait is to end.
  bool gives_up(std::chrono::steady_clock::duration slept);

 private:
  const std::stop_token stop_;
  bool gave_up_ = false;
};

}  // namespace talvo_sdk::storage
