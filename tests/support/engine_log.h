// Collects the engine's log for the length of a scope:
//
//   const support::EngineLog log;
//   catalogue.FetchModels(true);
//   EXPECT_THAT(log.Text(), HasSubstr("warning: ModelDiscovery::FetchModels"));
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

#include "common/log.h"

namespace support {

class EngineLog {
 public:
  EngineLog() {
    talvo::SetLogSink([this](talvo::LogLevel level, std::string_view line) {
      constexpr std::array<std::string_view, 5> kNames{"trace", "debug", "info", "warning", "error"};
      text_ += fmt::format("{}: {}\n", kNames[static_cast<std::size_t>(level)], line);
    });
  }
  ~EngineLog() { talvo::SetLogSink(nullptr); }
  EngineLog(const EngineLog&) = delete;
  EngineLog& operator=(const EngineLog&) = delete;

  // All lines so far. Not while another thread may log.
  std::string Text() const { return text_; }

 private:
  std::string text_;
};

}  // namespace support
