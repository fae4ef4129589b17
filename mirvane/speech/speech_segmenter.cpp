// See speech_segmenter.h.
#include "speech/speech_segmenter.h"

#include <algorithm>

#include "runtime/release_assert.h"

namespace talvo::nn {
namespace {

// A network that fails again and again must not fill the memory with sound that it never heard.
constexpr std::int64_t kLongestBacklogMs = 60'000;

}  // namespace

std::vector<SpeechSegment> SpeechSegmenter::Process(const std::vector<float>& samples, bool end_of_stream,
                                                    const Network& network) {
  if (ToMs(Received() - next_window_) > kLongestBacklogMs) Reset();
  buffer_.insert(buffer_.end(), samples.begin(), samples.end());
  while (Received() - next_window_ >= windows_.length) ProcessWindow(network);

  if (segment_start_ && max_segment_ms_ != 0 && ToMs(Received() - *segment_start_) >= max_segment_ms_) {
    FinishSegment(Received(), true);
    segment_start_ = Received();
  }
  if (segment_start_ && end_of_stream) FinishSegment(silence_start_.value_or(Received()), false);

  std::vector<SpeechSegment> finished = std::exchange(finished_, {});
  if (end_of_stream) {
    Reset();
  } else {
    DropOldSamples();
  }
  return finished;
}

void SpeechSegmenter::Reset() {
  buffer_.clear();
  buffer_start_ = 0;
  next_window_ = 0;
  segment_start_.reset();
  silence_start_.reset();
  returned_until_ = 0;
  finished_.clear();
}

void SpeechSegmenter::ProcessWindow(const Network& network) {
  const auto window = buffer_.begin() + (next_window_ - buffer_start_);
  const std::vector<int> masks = network({window, window + windows_.length});
  release_assert_impl(masks.size() * windows_.hop == windows_.length,
                      "masks.size() * static_cast<size_t>(_hopSizeSamples) == _bufferSize",
                      __PRETTY_FUNCTION__);
  std::int64_t position = next_window_ - LookAhead();
  next_window_ += windows_.length;
  for (const int decision : masks) {
    if (position >= 0) ProcessDecision(decision, position);
    position += windows_.hop;
  }
}

void SpeechSegmenter::ProcessDecision(int decision, std::int64_t position) {
  if (!segment_start_) {
    if (decision != 1) return;
    // Decisions lag behind, so speech can begin in sound that a cut has already returned.
    segment_start_ = std::max(position, returned_until_);
    if (on_speech_detected_) on_speech_detected_();
  } else if (decision != 0) {
    silence_start_.reset();
  } else {
    if (!silence_start_) silence_start_ = position;
    if (ToMs(position - *silence_start_) >= OffsetHold()) FinishSegment(*silence_start_, false);
  }
}

std::uint32_t SpeechSegmenter::OffsetHold() const {
  // Negative when the silence began before a cut: decisions are about sound that is already some time ago.
  const std::int64_t speech_ms = ToMs(*silence_start_ - *segment_start_);
  return cliff_after_ms_ != 0 && speech_ms >= cliff_after_ms_ ? cliff_hold_ms_ : offset_hold_ms_;
}

void SpeechSegmenter::FinishSegment(std::int64_t end, bool forced) {
  // Another model may look further ahead than the one before it and open a segment in sound that is gone.
  const std::int64_t start = std::max(*segment_start_, buffer_start_);
  segment_start_.reset();
  silence_start_.reset();
  if (end <= start) return;
  const auto sound = buffer_.begin() + (start - buffer_start_);
  finished_.push_back({static_cast<std::uint64_t>(ToMs(start)),
                       static_cast<std::uint64_t>(ToMs(end)),
                       {sound, sound + (end - start)},
                       forced});
  returned_until_ = end;
}

void SpeechSegmenter::DropOldSamples() {
  const std::int64_t next_decision = next_window_ - LookAhead();
  const std::int64_t needed = std::min(segment_start_.value_or(next_decision), next_decision);
  if (needed <= buffer_start_) return;
  buffer_.erase(buffer_.begin(), buffer_.begin() + (needed - buffer_start_));
  buffer_start_ = needed;
}

}  // namespace talvo::nn
