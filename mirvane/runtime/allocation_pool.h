// The buffers that go round in one graph: an operator takes one for its result, and whoever has used a result
// up gives its buffer back.
//
//   PoolMatXf result{rows, cols, pool.take(values)};
//   ...
//   pool.give(std::move(result.data));
//
// A block of sound is longer than what malloc() keeps at hand, and for longer pieces it first tidies up
// behind the network, which costs more than all copying.
#pragma once

#include <cstddef>
#include <span>
#include <utility>
#include <vector>

namespace talvo::nn {

class AllocationPool {
 public:
  std::vector<float> take(std::span<const float> values) {
    std::vector<float> buffer;
    if (!buffers_.empty()) {
      buffer = std::move(buffers_.back());
      buffers_.pop_back();
    }
    buffer.assign(values.begin(), values.end());
    return buffer;
  }

  void give(std::vector<float>&& buffer) {
    if (buffers_.size() < kMostBuffers) buffers_.push_back(std::move(buffer));
  }

 private:
  static constexpr std::size_t kMostBuffers = 6;

  std::vector<std::vector<float>> buffers_;
};

}  // namespace talvo::nn
