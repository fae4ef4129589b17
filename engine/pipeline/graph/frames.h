// What travels between the nodes of a pipeline: sound, text and commands. These are not the public records of
// the same names.
//
// Each frame has a tag, the id of the call that it belongs to, and a generation. A command that resets a
// stage also gives it its generation; from then on the stage drops sound and text of a lower one.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "samples/audio_buffer_pool.h"

namespace talvo::pipeline {

using SteadyTime = std::chrono::steady_clock::time_point;
using SystemTime = std::chrono::system_clock::time_point;

// The tag of what is heard between calls, only to notice that somebody speaks.
inline constexpr std::string_view kListenOnlyTag = "__vad_listen__";

inline bool IsCallId(std::string_view tag) {
  return !tag.empty() && tag != kListenOnlyTag;
}

// A view of a pooled buffer. Copies share the samples, so nobody may change them.
struct AudioFrame {
  // All that is in the buffer, made just now.
  static AudioFrame Of(BufferHandle buffer, std::uint64_t generation) {
    const AudioBuffer& content = *buffer;
    return {.generation_ = generation,
            .created_ = std::chrono::steady_clock::now(),
            .data_ = content.samples_.data(),
            .size_ = content.samples_.size(),
            .channels_ = content.channels_,
            .sample_rate_ = content.sample_rate_,
            .buffer_ = std::move(buffer)};
  }

  std::span<const float> Samples() const { return {data_, size_}; }
  bool HasStartTime() const { return start_time_ != SystemTime(); }

  std::uint64_t generation_ = 0;
  SteadyTime created_;
  std::string tag_;
  const float* data_ = nullptr;  // interleaved
  std::size_t size_ = 0;         // of all channels together
  std::uint32_t channels_ = 1;
  std::uint32_t sample_rate_ = 16000;
  BufferHandle buffer_;
  SystemTime start_time_;  // only segments of speech have one
};

// The transcript of one turn.
struct TextFrame {
  SystemTime EndTime() const { return start_time_ + std::chrono::milliseconds(duration_ms_); }

  std::uint64_t generation_ = 0;
  SteadyTime created_;
  std::string tag_;
  std::string text_;
  bool partial_ = false;  // a later frame may replace it
  SystemTime start_time_;
  std::int64_t duration_ms_ = 0;
};

// A command. It doesn't follow the links: its sender knows the stage that it is for.
struct ControlFrame {
  enum class Kind : std::uint8_t { Reset = 0, EndTurn = 1, StartTurn = 2, Cancel = 3 };

  // Whether a stage forgets the turn that it is working on.
  bool Resets() const { return kind_ == Kind::Reset || kind_ == Kind::EndTurn || kind_ == Kind::Cancel; }

  std::uint64_t generation_ = 0;
  SteadyTime created_ = std::chrono::steady_clock::now();
  std::string tag_;
  Kind kind_ = Kind::Reset;
};

}  // namespace talvo::pipeline
