// The two ends of a node: a Sink takes frames, an Emitter hands frames to the sinks that are connected to it.
// Both work on the thread of whoever brings the frame.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "pipeline/graph/frames.h"

namespace talvo::pipeline {

template <typename T>
class Sink {
 public:
  virtual ~Sink() = default;
  virtual void On(T&& frame) = 0;
};

template <typename T>
class Emitter {
 public:
  virtual ~Emitter() = default;

  // Only before the first frame. The sink must live as long as frames come.
  void Connect(Sink<T>* sink) {
    if (sink) sinks_.push_back(sink);
  }

  // The last sink gets the frame itself, those before it get copies.
  void Emit(T&& frame) const {
    if (sinks_.empty()) return;
    for (std::size_t i = 0; i + 1 < sinks_.size(); ++i) sinks_[i]->On(T(frame));
    sinks_.back()->On(std::move(frame));
  }

 private:
  std::vector<Sink<T>*> sinks_;
};

template <typename In, typename Out>
class Processor : public Sink<In>, public Emitter<Out> {};

// A node that also takes commands, from any thread.
template <typename In, typename Out>
class ControlAwareProcessor : public Processor<In, Out>, public Sink<ControlFrame> {
 public:
  using Sink<In>::On;
  void On(ControlFrame&& frame) final {
    if (frame.Resets()) generation_ = frame.generation_;
    OnControl(frame);
  }

 protected:
  virtual void OnControl(const ControlFrame& frame) = 0;

  std::uint64_t Generation() const { return generation_; }
  bool IsOutdated(const In& frame) const { return frame.generation_ < generation_; }

 private:
  std::atomic<std::uint64_t> generation_ = 0;
};

}  // namespace talvo::pipeline
