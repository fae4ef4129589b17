// One wait for the last transcripts of flushed pipelines. It follows them from stage to stage by the stages'
// counters, and forces out what the PII context holds, so transcripts may be delivered on the waiting thread.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>

#include "pipeline/controller/pipeline_handle.h"

namespace talvo {

class Drainer {
 public:
  using Pipelines = std::span<const std::unique_ptr<PipelineHandle>, 2>;

  // The time-out begins now, and is for all stages together. `pii_context` may be null.
  Drainer(Pipelines pipelines, pipeline::PiiContext* pii_context, std::chrono::milliseconds timeout,
          std::stop_token abandoned);

  // False when the time is up first, or `abandoned` is requested. The id is for the log.
  bool Await(const std::string& call_id);

 private:
  bool AwaitTranscribed(std::size_t index);
  bool AwaitInContext(std::size_t index) const;
  bool AwaitDelivered(std::size_t index) const;

  bool ForEachPipeline(const std::function<bool(std::size_t index)>& step) const;
  bool Poll(std::size_t index, const char* stage, const std::function<bool()>& done,
            const std::function<bool()>& help = nullptr) const;

  const Pipelines pipelines_;
  pipeline::PiiContext* const pii_context_;
  const pipeline::SteadyTime deadline_;
  const std::stop_token abandoned_;
  std::array<std::uint32_t, 2> turns_due_{};  // what each STT stage had emitted when it was through
};

}  // namespace talvo
