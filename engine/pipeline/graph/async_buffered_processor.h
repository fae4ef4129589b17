// A stage for a model that wants its sound in chunks of one length. Frames of any length go into a ring, on
// the sender's thread, without a lock or an allocation; the worker takes chunks out of it.
//
// One thread at a time brings sound. A frame that doesn't fit into the ring is lost whole.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pipeline/graph/async_processor.h"
#include "samples/audio_utils.h"
#include "samples/i_audio_resampler.h"
#include "samples/ring.h"

namespace talvo::pipeline {

class AsyncBufferedProcessor : public AsyncProcessor<AudioFrame, AudioFrame> {
 protected:
  struct Format {
    std::size_t chunk_samples = 0;
    std::size_t ring_samples = 0;  // raised to a power of two
    std::uint32_t sample_rate = 0;
    std::uint32_t channels = 1;
    std::uint32_t input_rate = 0;  // of the frames, for the resampler; 0: the same as `sample_rate`
  };

  // Without a resampler frames are taken as they are.
  AsyncBufferedProcessor(std::string thread_name, std::shared_ptr<AudioBufferPool> pool, const Format& format,
                         std::unique_ptr<IAudioResampler> resampler = nullptr);

  // ---- On the worker ----

  // `output` is as long as the chunk and silent. It is emitted afterwards, without a tag.
  virtual void ProcessChunk(std::span<const float> chunk, std::span<float> output) = 0;
  // The sound that came before a resetting command has been discarded.
  virtual void OnReset() {}
  // A position that no chunk may reach across: the chunk that gets there is filled up with silence. The stage
  // must name another one, or none, once it has been given that chunk.
  virtual std::optional<std::uint64_t> NextCut() { return std::nullopt; }

  // ---- Positions count the samples that have ever gone into the ring ----

  std::uint64_t WritePosition() const { return write_pos_; }
  // On the worker. During ProcessChunk() it is the end of that chunk.
  std::uint64_t ReadPosition() const { return read_pos_; }

  // How many samples have found no room since this was asked last. From any thread.
  std::uint64_t TakeLostSamples() { return lost_samples_.exchange(0); }

  AudioBufferPool& Pool() const { return *pool_; }

 private:
  bool OnReceive(AudioFrame&& frame) final;
  void OnControlReceive(const ControlFrame& frame) final;
  bool ProcessIfReady() final;

  std::span<const float> Resample(std::span<const float> samples);
  void Reset();
  std::optional<std::size_t> ReadySamples();

  const std::shared_ptr<AudioBufferPool> pool_;
  const Format format_;

  SPSCRingBuffer<float> ring_;
  std::atomic<std::uint64_t> write_pos_ = 0;
  std::atomic<std::uint64_t> lost_samples_ = 0;
  std::atomic<std::uint64_t> reset_pos_ = 0;  // where the ring had been written to at the last reset
  std::atomic<bool> reset_pending_ = false;

  // The sender's.
  const std::unique_ptr<IAudioResampler> resampler_;
  Scratch resampled_;

  // The worker's.
  std::uint64_t read_pos_ = 0;
  std::vector<float> chunk_;
};

}  // namespace talvo::pipeline
