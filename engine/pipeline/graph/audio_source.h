// Where sound enters a pipeline. One thread at a time pushes; the nodes behind it run on that thread as far
// as the first one with a thread of its own.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "pipeline/graph/nodes.h"

namespace talvo::pipeline {

class AudioSource final : public Emitter<AudioFrame> {
 public:
  explicit AudioSource(std::shared_ptr<AudioBufferPool> pool) : pool_(std::move(pool)) {}

  // The samples are interleaved. False, and they are lost, when the pool has no buffer for them.
  bool PushAudio(std::span<const float> samples, std::uint32_t sample_rate, std::uint32_t channels) {
    BufferHandle buffer = pool_->Acquire();
    if (!buffer) return false;
    buffer->samples_.assign(samples.begin(), samples.end());
    buffer->sample_rate_ = sample_rate;
    buffer->channels_ = channels;
    Emit(AudioFrame::Of(std::move(buffer), 0));
    return true;
  }

 private:
  const std::shared_ptr<AudioBufferPool> pool_;
};

}  // namespace talvo::pipeline
