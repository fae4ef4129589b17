// Lets one worker at a time post the rows of a table. Several SDKs may share a storage directory, in one process
// or in several; without this lock each would take the oldest row, and usage would count double.
//
// It is a lock on the file "TABLE.lock" beside the database, so a process that is killed leaves none behind.
// Storing doesn't need it.
#pragma once

#include <filesystem>
#include <string>

namespace talvo_sdk::telemetry {

class PassLock {
 public:
  static std::filesystem::path file_for(const std::filesystem::path& directory, const std::string& table) {
    return directory / (table + ".lock");
  }

  // Doesn't wait.
  explicit PassLock(const std::filesystem::path& file);
  ~PassLock();
  PassLock(const PassLock&) = delete;
  PassLock& operator=(const PassLock&) = delete;

  // False also where the file can't be opened or locked at all: events that come twice are better than none.
  bool is_held_by_another() const { return held_by_another_; }

 private:
  const int file_;
  const bool held_by_another_;
};

}  // namespace talvo_sdk::telemetry
