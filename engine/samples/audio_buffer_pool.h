// Reusable sample buffers for code that must not allocate while audio runs.
//
//   const std::shared_ptr<AudioBufferPool> pool = AudioBufferPool::Create(256, 4096);
//   if (BufferHandle buffer = pool->Acquire()) buffer->samples_.assign(frame.begin(), frame.end());
//
// A pool never grows: while all buffers are out, Acquire returns an empty handle at once. Any threads may
// acquire, copy and release at the same time, without locks or allocations.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace talvo::pipeline {

struct AudioBuffer {
  std::vector<float> samples_;  // interleaved
  std::uint32_t channels_ = 0;
  std::uint32_t sample_rate_ = 0;
};

class BufferHandle;

class AudioBufferPool : public std::enable_shared_from_this<AudioBufferPool> {
 public:
  // The count is raised to a power of two. Each buffer has room for `max_samples`. One that was given more
  // lets go of all its memory when it comes back, and allocates at its next use.
  static std::shared_ptr<AudioBufferPool> Create(std::size_t count, std::size_t max_samples);

  // The buffer has the length of its last use, all samples 0, and no rate or channels yet.
  BufferHandle Acquire();

 private:
  friend class BufferHandle;
  struct Slot;

  AudioBufferPool(std::size_t count, std::size_t max_samples);
  Slot* Take();
  void GiveBack(Slot& slot);

  const std::size_t max_samples_;
  std::vector<Slot> slots_;
  // The free slots form a list. The low half of its head is the index of the first one; the high half counts
  // the takes, so that a take that was overtaken by a take and a return of the same slot notices it.
  std::atomic<std::uint64_t> head_ = 0;
};

// One share in a buffer of a pool. The last one to go gives the buffer back; until then it keeps the pool
// alive.
class BufferHandle {
 public:
  BufferHandle() = default;
  BufferHandle(const BufferHandle& other);
  BufferHandle(BufferHandle&& other) noexcept : slot_(std::exchange(other.slot_, nullptr)) {}
  BufferHandle& operator=(BufferHandle other) noexcept {
    std::swap(slot_, other.slot_);
    return *this;
  }
  ~BufferHandle();

  explicit operator bool() const { return slot_ != nullptr; }
  AudioBuffer& operator*() const;
  AudioBuffer* operator->() const { return &**this; }

 private:
  friend class AudioBufferPool;
  explicit BufferHandle(AudioBufferPool::Slot* slot) : slot_(slot) {}

  AudioBufferPool::Slot* slot_ = nullptr;
};

}  // namespace talvo::pipeline
