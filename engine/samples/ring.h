// Rings of samples.
//
// SPSCRingBuffer carries samples from one thread to another without locks. One thread pushes, one thread pops
// or skips; both may ask for Size() and Free(). An operation moves all of its samples or none, so a full ring
// refuses a block whole and never blocks its caller:
//
//   SPSCRingBuffer<float> ring(4800);     // holds 8192: the next power of two
//   if (!ring.Push(block)) ++drops;       // thread A
//   if (ring.Pop(block)) Play(block);     // thread B
//
// CircularBuffer is for one thread at a time and holds exactly as many samples as it was made for.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <span>
#include <vector>

namespace talvo {

// Copy to and from a storage that goes on at its beginning when its end is reached.
template <typename T>
void CopyIntoRing(std::span<const T> samples, std::vector<T>& storage, std::size_t start) {
  const std::size_t first = std::min(samples.size(), storage.size() - start);
  std::copy_n(samples.begin(), first, storage.begin() + start);
  std::copy(samples.begin() + first, samples.end(), storage.begin());
}

template <typename T>
void CopyFromRing(const std::vector<T>& storage, std::size_t start, std::span<T> samples) {
  const std::size_t first = std::min(samples.size(), storage.size() - start);
  std::copy_n(storage.begin() + start, first, samples.begin());
  std::copy_n(storage.begin(), samples.size() - first, samples.begin() + first);
}

// Both positions only grow. The samples between `read_` and `write_` belong to the reader, all other places
// to the writer; a side gives places away only by moving its own position.
template <typename T>
class SPSCRingBuffer {
 public:
  // Room for so many samples, rounded up to a power of two.
  explicit SPSCRingBuffer(std::size_t samples = 0) { Reallocate(samples); }

  bool Push(std::span<const T> samples) {
    const std::size_t write = write_.load(std::memory_order_relaxed);
    if (samples.size() > Free()) return false;
    CopyIntoRing(samples, storage_, write & (storage_.size() - 1));
    write_.store(write + samples.size(), std::memory_order_release);
    return true;
  }

  bool Pop(std::span<T> samples) {
    const std::size_t read = read_.load(std::memory_order_relaxed);
    if (samples.size() > Size()) return false;
    CopyFromRing(storage_, read & (storage_.size() - 1), samples);
    read_.store(read + samples.size(), std::memory_order_release);
    return true;
  }

  // Drops the oldest samples.
  bool Skip(std::size_t count) {
    if (count > Size()) return false;
    read_.store(read_.load(std::memory_order_relaxed) + count, std::memory_order_release);
    return true;
  }

  std::size_t Size() const {
    const std::size_t read = read_.load(std::memory_order_acquire);
    return write_.load(std::memory_order_acquire) - read;
  }
  std::size_t Free() const { return storage_.size() - Size(); }

  // These two only while no other thread uses the ring.
  void Reset() {
    read_ = 0;
    write_ = 0;
  }
  void Reallocate(std::size_t samples) {
    storage_.assign(std::bit_ceil(samples), T{});
    Reset();
  }

 private:
  static constexpr std::size_t kCacheLine = 64;

  std::vector<T> storage_;
  alignas(kCacheLine) std::atomic<std::size_t> read_ = 0;
  alignas(kCacheLine) std::atomic<std::size_t> write_ = 0;
};

template <typename T>
class CircularBuffer {
 public:
  explicit CircularBuffer(std::size_t capacity = 0) : storage_(capacity) {}

  bool Write(std::span<const T> samples) {
    if (samples.size() > storage_.size() - size_) return false;
    CopyIntoRing(samples, storage_, At(size_));
    size_ += samples.size();
    return true;
  }

  bool Read(std::span<T> samples) {
    if (samples.size() > size_) return false;
    CopyFromRing(storage_, read_, samples);
    read_ = At(samples.size());
    size_ -= samples.size();
    return true;
  }

  void Clear() {
    read_ = 0;
    size_ = 0;
  }

 private:
  // The place of the sample so far behind the oldest one.
  std::size_t At(std::size_t offset) const {
    return storage_.empty() ? 0 : (read_ + offset) % storage_.size();
  }

  std::vector<T> storage_;
  std::size_t read_ = 0;  // the oldest sample
  std::size_t size_ = 0;
};

}  // namespace talvo
