// The end of a transcript's way through a pipeline: hands it to a function, on the thread that brings it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>

#include "pipeline/graph/nodes.h"

namespace talvo::pipeline {

class SttCallbackSink final : public Sink<TextFrame> {
 public:
  // `channel` names the direction in the log. The callback may be empty, and may throw.
  SttCallbackSink(std::string channel, std::function<void(const TextFrame&)> callback)
      : channel_(std::move(channel)), callback_(std::move(callback)) {}

  void On(TextFrame&& frame) override;

  // The frames that the callback is done with.
  std::uint32_t DeliveredCount() const { return delivered_count_; }

 private:
  const std::string channel_;
  const std::function<void(const TextFrame&)> callback_;
  std::atomic<std::uint32_t> delivered_count_ = 0;
};

}  // namespace talvo::pipeline
