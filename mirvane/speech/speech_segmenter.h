// Cuts a stream of sound into segments of speech.
//
// The sound goes to a network in windows of fixed length. For every hop, a short part of the window, the
// network decides whether it hears speech. The first speech opens a segment; a silence that lasts long enough
// closes it at the moment when that silence began. A segment that gets too long is cut, and the next one
// begins where it ends.
//
//   std::vector<SpeechSegment> finished = segmenter.Process(samples, false, [&](const auto& window) {
//     return std::vector<int>{...};  // one decision per hop
//   });
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "mirvane/mirvane.h"

namespace talvo::nn {

// How a network wants its sound. The hops divide the window evenly; both are lengths in samples.
struct VadWindows {
  std::uint32_t rate = 16000;
  std::uint32_t length = 1600;
  std::uint32_t hop = 160;
  std::uint32_t look_ahead_ms = 40;  // a decision is about what was heard that long ago
};

class SpeechSegmenter {
 public:
  // 1 opens a segment, 0 is silence; anything else is speech, but only in a segment that is open.
  using Network = std::function<std::vector<int>(const std::vector<float>& window)>;

  const VadWindows& windows() const { return windows_; }
  void SetWindows(const VadWindows& windows) { windows_ = windows; }

  // 0 means no limit.
  void SetMaxSegmentDurationMs(std::uint32_t ms) { max_segment_ms_ = ms; }
  // The silence that ends a segment, and the one that ends those that ran for `after_ms` before it; 0 for
  // none.
  void SetOffsetHoldMs(std::uint32_t ms) { offset_hold_ms_ = ms; }
  void SetOffsetHoldCliffMs(std::uint32_t after_ms, std::uint32_t hold_ms) {
    cliff_after_ms_ = after_ms;
    cliff_hold_ms_ = hold_ms;
  }
  // Called inside Process() when a segment opens. It must not call the segmenter.
  void SetOnSpeechDetectedCallback(std::function<void()> callback) {
    on_speech_detected_ = std::move(callback);
  }

  // The segments that these samples complete; the end of the stream completes the open one. When the network
  // throws, the next call asks it about the same window again.
  std::vector<SpeechSegment> Process(const std::vector<float>& samples, bool end_of_stream,
                                     const Network& network);
  // Begins a new stream. The settings stay.
  void Reset();

  std::size_t BufferedSamples() const { return buffer_.size(); }

 private:
  std::int64_t Received() const { return buffer_start_ + std::ssize(buffer_); }
  std::int64_t ToMs(std::int64_t samples) const { return samples * 1000 / windows_.rate; }
  std::int64_t LookAhead() const { return std::int64_t{windows_.look_ahead_ms} * windows_.rate / 1000; }

  void ProcessWindow(const Network& network);
  void ProcessDecision(int decision, std::int64_t position);
  std::uint32_t OffsetHold() const;
  void FinishSegment(std::int64_t end, bool forced);
  void DropOldSamples();

  VadWindows windows_;
  std::uint32_t max_segment_ms_ = 0;
  std::uint32_t offset_hold_ms_ = 1000;
  std::uint32_t cliff_after_ms_ = 15000;
  std::uint32_t cliff_hold_ms_ = 0;
  std::function<void()> on_speech_detected_;

  // Positions count samples from the start of the stream. The buffer has all from buffer_start_ on: the next
  // window, and what an open segment or one that may still open needs.
  std::vector<float> buffer_;
  std::int64_t buffer_start_ = 0;
  std::int64_t next_window_ = 0;
  std::optional<std::int64_t> segment_start_;  // while a segment is open
  std::optional<std::int64_t> silence_start_;  // while it may be ending
  std::int64_t returned_until_ = 0;            // the end of the last segment
  std::vector<SpeechSegment> finished_;
};

}  // namespace talvo::nn
