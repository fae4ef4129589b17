// One logger for the whole engine, on a sink that can be exchanged while others write.
#include "common/log.h"

#include <spdlog/sinks/dist_sink.h>
#include <spdlog/sinks/stdout_sinks.h>

#include <memory>
#include <utility>

namespace talvo {
namespace {

spdlog::sink_ptr StandardError() {
  auto sink = std::make_shared<spdlog::sinks::stderr_sink_mt>();
  sink->set_level(spdlog::level::warn);
  return sink;
}

struct EngineLog {
  std::shared_ptr<spdlog::sinks::dist_sink_mt> target = std::make_shared<spdlog::sinks::dist_sink_mt>();
  spdlog::logger logger{"engine", target};

  EngineLog() {
    logger.set_level(spdlog::level::trace);
    target->add_sink(StandardError());
  }
};

EngineLog& TheLog() {
  static auto& log = *new EngineLog;  // never destroyed: threads may log while the process ends
  return log;
}

}  // namespace

spdlog::logger& Log() {
  return TheLog().logger;
}

void SetLogSink(spdlog::sink_ptr sink) {
  TheLog().target->set_sinks({sink ? std::move(sink) : StandardError()});
}

}  // namespace talvo
