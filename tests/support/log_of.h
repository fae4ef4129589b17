// What a piece of code writes into the log, on every level. The log starts and ends once in the life of a
// process, so the code runs in a child process of its own; expectations in it count as usual.
//
//   const std::string log = support::log_of([] { SqliteStorage("/dev/null"); });
//   EXPECT_THAT(log, HasSubstr("SqliteStorage: Connection test failed"));
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>

#include "support/temporary_directory.h"
#include "utils/log/log.h"

namespace support {

inline std::string log_of(const std::function<void()>& code) {
  const TemporaryDirectory directory;
  const auto run = [&] {
    setenv("TALVO_LOG", "trace", 1);
    const bool started = talvo_sdk::logging::init_logging(directory.path()).has_value();
    code();
    talvo_sdk::logging::shutdown_logging();
    std::exit(started && !testing::Test::HasFailure() ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
  std::string log;
  for (const auto& entry : std::filesystem::directory_iterator(directory.path())) {
    std::ifstream file(entry.path());
    log.append(std::istreambuf_iterator(file), {});
  }
  return log;
}

}  // namespace support
