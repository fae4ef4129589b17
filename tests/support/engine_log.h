// Collects the engine's log for the length of a scope:
//
//   const support::EngineLog log;
//   catalogue.FetchModels(true);
//   EXPECT_THAT(log.Text(), HasSubstr("warning: ModelDiscovery::FetchModels"));
#pragma once

#include <spdlog/sinks/ostream_sink.h>

#include <memory>
#include <sstream>
#include <string>

#include "common/log.h"

namespace support {

class EngineLog {
 public:
  EngineLog() {
    sink_->set_pattern("%l: %v");
    talvo::SetLogSink(sink_);
  }
  ~EngineLog() { talvo::SetLogSink(nullptr); }
  EngineLog(const EngineLog&) = delete;
  EngineLog& operator=(const EngineLog&) = delete;

  // All lines so far. Not while another thread may log.
  std::string Text() const { return text_.str(); }

 private:
  std::ostringstream text_;
  std::shared_ptr<spdlog::sinks::ostream_sink_mt> sink_ =
      std::make_shared<spdlog::sinks::ostream_sink_mt>(text_);
};

}  // namespace support
