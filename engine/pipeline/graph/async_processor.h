// Stages that work on a thread of their own, so that whoever brings them a frame never waits for a model.
//
// A stage takes frames while it is stopped too, and works on them after its next start. It must be stopped
// before it is destroyed; a Pipeline sees to that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <variant>

#include "pipeline/graph/bounded_queue.h"
#include "pipeline/graph/nodes.h"
#include "pipeline/graph/worker.h"

namespace talvo::pipeline {

template <typename In, typename Out>
class AsyncProcessor : public ControlAwareProcessor<In, Out> {
 public:
  using ControlAwareProcessor<In, Out>::On;
  void On(In&& frame) final {
    if (!this->IsOutdated(frame) && OnReceive(std::move(frame))) Wake();
  }

  void Start(const std::stop_token& abandoned = {}) { worker_.Start(abandoned); }
  void Stop() { worker_.Stop(); }

 protected:
  explicit AsyncProcessor(std::string thread_name)
      : worker_(std::move(thread_name), [this] { return ProcessIfReady(); }) {}

  // On the sender's thread, these put away what has come. OnReceive() tells whether that makes work.
  virtual bool OnReceive(In&& frame) = 0;
  virtual void OnControlReceive(const ControlFrame& frame) = 0;
  // On the worker: does one piece of work, if there is any.
  virtual bool ProcessIfReady() = 0;

  void Wake() { worker_.Wake(); }
  bool IsAbandoned() const { return worker_.IsAbandoned(); }

 private:
  void OnControl(const ControlFrame& frame) final {
    OnControlReceive(frame);
    Wake();
  }

  Worker worker_;
};

// Works on frames and commands one by one, in the order in which they came. When it falls behind, it loses
// frames before it loses commands: the end of a turn is waited for.
template <typename In, typename Out>
class AsyncQueueProcessor : public AsyncProcessor<In, Out> {
 protected:
  using Item = std::variant<In, ControlFrame>;

  explicit AsyncQueueProcessor(std::string thread_name, std::size_t capacity = 256,
                               DropPolicy policy = DropPolicy::DropOldest)
      : AsyncProcessor<In, Out>(std::move(thread_name)),
        queue_(
            capacity, policy, [this](const Item& item, std::uint64_t) { OnDropped(item); },
            [](const Item& item) { return std::holds_alternative<ControlFrame>(item); }) {}

  // On the worker.
  virtual void Process(In&& frame) = 0;
  virtual void OnControlFrame(const ControlFrame&) {}
  // On the sender's thread, when the queue is full.
  virtual void OnDropped(const Item&) {}

  bool OnReceive(In&& frame) override { return queue_.Enqueue(std::move(frame)); }

 private:
  void OnControlReceive(const ControlFrame& frame) final { queue_.Enqueue(frame); }

  bool ProcessIfReady() final {
    std::optional<Item> item = queue_.TryDequeue();
    if (!item) return false;
    if (In* const frame = std::get_if<In>(&*item)) {
      Process(std::move(*frame));
    } else {
      OnControlFrame(std::get<ControlFrame>(*item));
    }
    return true;
  }

  BoundedQueue<Item> queue_;
};

}  // namespace talvo::pipeline
