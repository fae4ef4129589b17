// The free list of an AudioBufferPool, and the counts of its handles.
#include "samples/audio_buffer_pool.h"

#include <algorithm>
#include <bit>

namespace talvo::pipeline {
namespace {

constexpr std::uint32_t kNone = 0xffffffff;  // ends the free list

}  // namespace

// On a cache line of its own, so that threads at work on neighbours don't slow each other down.
struct alignas(64) AudioBufferPool::Slot {
  AudioBuffer buffer;
  std::atomic<std::uint32_t> next = kNone;  // in the free list
  std::atomic<std::uint32_t> handles = 0;
  std::shared_ptr<AudioBufferPool> pool;  // set while the buffer is out
};

std::shared_ptr<AudioBufferPool> AudioBufferPool::Create(std::size_t count, std::size_t max_samples) {
  return std::shared_ptr<AudioBufferPool>(new AudioBufferPool(count, max_samples));
}

AudioBufferPool::AudioBufferPool(std::size_t count, std::size_t max_samples)
    : max_samples_(max_samples), slots_(std::bit_ceil(count)) {
  for (std::size_t i = 0; i < slots_.size(); ++i) {
    slots_[i].buffer.samples_.reserve(max_samples);
    if (i + 1 < slots_.size()) slots_[i].next = static_cast<std::uint32_t>(i + 1);
  }
}

BufferHandle AudioBufferPool::Acquire() {
  Slot* slot = Take();
  if (!slot) return {};
  slot->pool = shared_from_this();
  slot->handles = 1;
  std::ranges::fill(slot->buffer.samples_, 0.0F);
  slot->buffer.channels_ = 0;
  slot->buffer.sample_rate_ = 0;
  return BufferHandle(slot);
}

AudioBufferPool::Slot* AudioBufferPool::Take() {
  std::uint64_t head = head_;
  for (;;) {
    const auto first = static_cast<std::uint32_t>(head);
    if (first == kNone) return nullptr;
    const std::uint64_t takes = (head >> 32) + 1;
    if (head_.compare_exchange_weak(head, takes << 32 | slots_[first].next)) return &slots_[first];
  }
}

void AudioBufferPool::GiveBack(Slot& slot) {
  if (slot.buffer.samples_.capacity() > max_samples_) std::vector<float>().swap(slot.buffer.samples_);
  const std::shared_ptr<AudioBufferPool> alive = std::move(slot.pool);  // until the slot is back in the list
  const auto index = static_cast<std::uint32_t>(&slot - slots_.data());
  std::uint64_t head = head_;
  do {
    slot.next = static_cast<std::uint32_t>(head);
  } while (!head_.compare_exchange_weak(head, head >> 32 << 32 | index));
}

BufferHandle::BufferHandle(const BufferHandle& other) : slot_(other.slot_) {
  if (slot_) ++slot_->handles;
}

BufferHandle::~BufferHandle() {
  if (slot_ && --slot_->handles == 0) slot_->pool->GiveBack(*slot_);
}

AudioBuffer& BufferHandle::operator*() const {
  return slot_->buffer;
}

}  // namespace talvo::pipeline
