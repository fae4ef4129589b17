// Takes the turns of one direction to the PiiContext, and emits them when they come back redacted: on
// whichever thread runs their cycle.
//
// The context keeps ways back to the stage. Before the stage goes, it must be cleared and its timer stopped.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "pipeline/graph/async_processor.h"
#include "pipeline/stages/pii_context.h"

namespace talvo::pipeline {

class PiiProcessor final : public AsyncQueueProcessor<TextFrame, TextFrame> {
 public:
  // Learns what a turn said, just before its redaction is emitted. May be empty.
  using UnredactedCallback = std::function<void(SystemTime start_time, const std::string& text)>;

  PiiProcessor(std::shared_ptr<PiiContext> context, bool outbound, UnredactedCallback unredacted_callback);

  // For whoever waits for the last transcript: the turns that are no longer on their way to the context, and
  // those that will never be emitted.
  std::uint32_t TakenCount() const { return taken_count_; }
  std::uint32_t DroppedCount() const { return dropped_count_; }

 private:
  void Process(TextFrame&& frame) override;
  void OnDropped(const Item& item) override;
  void EmitRedacted(TextFrame&& redacted, const std::string& unredacted);

  const std::shared_ptr<PiiContext> context_;
  const bool outbound_;
  const UnredactedCallback unredacted_callback_;
  std::atomic<std::uint32_t> taken_count_ = 0;
  std::atomic<std::uint32_t> dropped_count_ = 0;
};

}  // namespace talvo::pipeline
