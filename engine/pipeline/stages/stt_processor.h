// Transcribes the segments of one direction with the call's speech-to-text model, and emits their joined text
// when the turn ends. Sound that belongs to no call is not transcribed.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <utility>

#include "mirvane/mirvane.h"
#include "pipeline/graph/async_processor.h"
#include "pipeline/stages/model_manager.h"

namespace talvo::pipeline {

class SttProcessor final : public AsyncQueueProcessor<AudioFrame, TextFrame> {
 public:
  explicit SttProcessor(SharedModel<nn::ISTT> model)
      : AsyncQueueProcessor("TalvoQsiSttTd"), model_(std::move(model)) {}

  // For whoever waits for the last transcript. A turn is counted after its text, if it has any.
  std::uint32_t EndTurnCount() const { return end_turn_count_; }
  std::uint32_t EmittedCount() const { return emitted_count_; }
  // The speech that came faster than it could be transcribed, since this was asked last.
  std::chrono::milliseconds TakeLostSound() { return std::chrono::milliseconds(lost_ms_.exchange(0)); }

 private:
  bool OnReceive(AudioFrame&& frame) override;
  void Process(AudioFrame&& frame) override;
  void OnControlFrame(const ControlFrame& frame) override;
  void OnDropped(const Item& item) override;
  std::string Transcribe(const AudioFrame& frame) const;

  const SharedModel<nn::ISTT> model_;

  // The open turn, which only the worker knows.
  std::string text_;
  std::string turn_tag_;
  SystemTime turn_start_;
  SystemTime turn_end_;

  std::atomic<std::int64_t> lost_ms_ = 0;
  std::atomic<std::uint32_t> emitted_count_ = 0;
  std::atomic<std::uint32_t> end_turn_count_ = 0;
};

}  // namespace talvo::pipeline
