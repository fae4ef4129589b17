// Finds the speech in one direction's sound, in chunks of 100 ms. Each segment of speech is emitted with its
// call's id and its start time, between the commands StartTurn and EndTurn; beginnings and ends of speech are
// also reported as events.
//
// A stream lasts from one SetContextTag() to the next, or to a SetIsLast(); after that, sound is ignored
// until there is a new tag. Both take effect at the place in the sound at which they were called, however far
// the worker is behind: the end of one call and the beginning of the next may be in the ring together.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "mirvane/mirvane.h"
#include "pipeline/graph/async_buffered_processor.h"

namespace talvo::pipeline {

bool LooksLikeModelFile(const std::string& path);

class VadSegmenter final : public AsyncBufferedProcessor {
 public:
  static constexpr std::uint32_t kDefaultSampleRate = 16000;

  struct VadModelHandle {
    std::unique_ptr<nn::IVadProcessor> processor;
    std::uint32_t sample_rate = kDefaultSampleRate;
  };

  enum class EventType { Start = 0, End = 1 };

  struct Event {
    EventType type = EventType::Start;
    SteadyTime created_at;
    SystemTime timestamp;  // of the speech's beginning or end
    std::string context_tag;
  };

  // What goes wrong is only logged: a stage with such a model finds no speech.
  static VadModelHandle LoadVadModel(const std::string& path, const std::string& key);

  VadSegmenter(VadModelHandle model, std::shared_ptr<AudioBufferPool> pool);

  // ---- Before the first start. Both are called on the worker ----

  void SetControlTarget(Sink<ControlFrame>* target) { control_target_ = target; }
  void SetEventCallback(std::function<void(const Event&)> callback) { event_callback_ = std::move(callback); }

  // ---- From any thread ----

  // Begins a stream. Speech that is still open in the stream before it is discarded.
  void SetContextTag(std::string tag);
  // Ends the stream after the sound that has come so far, and with it the open segment.
  void SetIsLast();
  // Whether all such ends have been worked off in time.
  bool WaitForFlush(std::chrono::milliseconds timeout, const std::stop_token& stop = {});
  std::uint32_t EndTurnsSent() const { return end_turns_sent_; }
  // The sound that came faster than it could be looked at, since this was asked last.
  std::chrono::milliseconds TakeLostSound() {
    return std::chrono::milliseconds(TakeLostSamples() * 1000 / sample_rate_);
  }

 private:
  // Something that is to happen at a position of the ring.
  struct Mark {
    std::uint64_t position = 0;
    std::optional<std::string> tag;  // begins a stream; without one the mark ends it

    bool IsFlush() const { return !tag; }
  };

  void ProcessChunk(std::span<const float> chunk, std::span<float> output) override;
  void OnReset() override;
  std::optional<std::uint64_t> NextCut() override;

  std::optional<std::string> TakeDueTag();
  bool IsFlushDue();
  void ApplyPendingContextTag(std::string tag);
  void CompleteFlush();
  void ForgetStream();

  void RunVad(std::span<const float> chunk, bool end_of_stream);
  std::vector<nn::SpeechSegment> FindSegments(std::span<const float> samples, bool end_of_stream);
  void OnSpeechDetected();
  void EmitSegment(nn::SpeechSegment& segment);
  void EmitStartTurn(SystemTime time);
  void EmitEndTurn(SystemTime time, bool with_event);
  void EmitEvent(EventType type, SystemTime time) const;
  SystemTime TimeAt(std::uint64_t ms) const { return stream_origin_ + std::chrono::milliseconds(ms); }
  std::uint64_t StreamMs() const { return samples_since_start_ * 1000 / sample_rate_; }

  const std::unique_ptr<nn::IVadProcessor> vad_;
  const std::uint32_t sample_rate_;
  Sink<ControlFrame>* control_target_ = nullptr;
  std::function<void(const Event&)> event_callback_;

  // Marks are in the order of their positions. One that ends a stream stays until that has been done.
  std::mutex tag_mutex_;
  std::condition_variable_any flush_cv_;
  std::deque<Mark> marks_;
  std::string current_tag_;  // only the worker changes it, and so reads it without the lock

  std::atomic<bool> post_flush_ = false;
  std::atomic<std::uint32_t> end_turns_sent_ = 0;

  // The worker's.
  std::uint64_t samples_since_start_ = 0;  // 0 while no stream is running
  SystemTime stream_origin_;
  SystemTime last_segment_start_;
  bool in_turn_ = false;
};

}  // namespace talvo::pipeline
