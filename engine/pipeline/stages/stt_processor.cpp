// Segments in, turns out.
#include "pipeline/stages/stt_processor.h"

#include <chrono>
#include <exception>
#include <utility>
#include <vector>

#include "common/log.h"

namespace talvo::pipeline {
namespace {

using std::chrono::milliseconds;

milliseconds LengthOf(const AudioFrame& frame) {
  if (frame.channels_ == 0 || frame.sample_rate_ == 0) return {};
  return milliseconds(frame.size_ / frame.channels_ * 1000 / frame.sample_rate_);
}

}  // namespace

// This also keeps out the silence that the segmenter emits after each chunk.
bool SttProcessor::OnReceive(AudioFrame&& frame) {
  return IsCallId(frame.tag_) && AsyncQueueProcessor::OnReceive(std::move(frame));
}

void SttProcessor::Process(AudioFrame&& frame) {
  if (text_.empty()) {
    turn_start_ = frame.start_time_;
    turn_tag_ = frame.tag_;
  }
  if (frame.HasStartTime()) turn_end_ = frame.start_time_ + LengthOf(frame);
  const std::string words = Transcribe(frame);
  if (!words.empty()) text_ += text_.empty() ? words : " " + words;
}

// Empty when the model fails. The log doesn't get the model's reason, which may quote what it heard.
std::string SttProcessor::Transcribe(const AudioFrame& frame) const {
  try {
    const std::vector<float> samples(frame.data_, frame.data_ + frame.size_);
    return model_->Execute([&](nn::ISTT& model) {
      if (IsAbandoned()) return std::string();  // while other calls had the model
      nn::Result<std::string> text = model.Transcribe(samples);
      return text.ok() ? std::move(text).value() : std::string();
    });
  } catch (const std::exception&) {
    Log().error("SttProcessor::Process: A segment of {} samples could not be transcribed", frame.size_);
    return {};
  }
}

void SttProcessor::OnControlFrame(const ControlFrame& frame) {
  if (!frame.Resets()) return;
  const milliseconds duration = std::chrono::duration_cast<milliseconds>(turn_end_ - turn_start_);
  TextFrame turn{.generation_ = frame.generation_,
                 .created_ = frame.created_,
                 .tag_ = std::exchange(turn_tag_, {}),
                 .text_ = std::exchange(text_, {}),
                 .start_time_ = turn_start_,
                 .duration_ms_ = duration.count()};
  turn_start_ = turn_end_ = {};
  if (frame.kind_ != ControlFrame::Kind::EndTurn) return;
  if (!turn.text_.empty()) {
    Emit(std::move(turn));
    ++emitted_count_;
  }
  ++end_turn_count_;
}

// An end of a turn that is lost counts as handled, or every later drain would wait for it.
void SttProcessor::OnDropped(const Item& item) {
  const auto* const command = std::get_if<ControlFrame>(&item);
  if (!command) {
    lost_ms_ += LengthOf(std::get<AudioFrame>(item)).count();
  } else if (command->kind_ == ControlFrame::Kind::EndTurn) {
    ++end_turn_count_;
  }
}

}  // namespace talvo::pipeline
