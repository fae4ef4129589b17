// Owns the nodes that one direction of a call goes through, and starts and stops their threads.
//
//   Pipeline pipeline("QSIPipelineCapture", 256, 4096);
//   auto& vad = pipeline.Add<VadSegmenter>("VadSegmenter", std::move(model), pipeline.Pool());
//   auto& stt = pipeline.Add<SttProcessor>("Asr");
//   pipeline.Link(vad, stt);
//   pipeline.Start();
//
// All nodes and links are made before the first start. One thread at a time uses a pipeline.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "samples/audio_buffer_pool.h"

namespace talvo::pipeline {

class Pipeline {
 public:
  struct Edge {
    std::string from_;
    std::string to_;
  };

  // Its pool has `pool_size` buffers of `max_samples`.
  Pipeline(std::string name, std::size_t pool_size, std::size_t max_samples);
  // All threads end before any node goes.
  ~Pipeline();
  Pipeline(const Pipeline&) = delete;
  Pipeline& operator=(const Pipeline&) = delete;

  template <typename Node, typename... Arguments>
  Node& Add(std::string name, Arguments&&... arguments) {
    const std::shared_ptr<Node> node = std::make_unique<Node>(std::forward<Arguments>(arguments)...);
    nodes_.push_back({std::move(name), node});
    if constexpr (requires { node->Stop(); }) RegisterLifecycleHooks(node.get());
    return *node;
  }

  // What `from` emits goes to `to`.
  template <typename From, typename To>
  void Link(From& from, To& to) {
    from.Connect(&to);
    edges_.push_back({NameOf(&from), NameOf(&to)});
  }

  // Starts the threads in the order in which their nodes were added. Once `abandoned` is requested, they
  // begin no further work.
  void Start(const std::stop_token& abandoned = {});
  // Ends them in the opposite order. What is queued stays for the next start.
  void Stop();

  bool IsStarted() const { return started_; }
  const std::string& Name() const { return name_; }
  const std::shared_ptr<AudioBufferPool>& Pool() const { return pool_; }
  const std::vector<Edge>& Edges() const { return edges_; }

 private:
  struct NodeEntry {
    std::string name_;
    std::shared_ptr<void> owner_;  // deletes the node as what it is
  };
  struct Hooks {
    std::function<void(const std::stop_token&)> start_;
    std::function<void()> stop_;
  };

  template <typename Node>
  void RegisterLifecycleHooks(Node* node) {
    hooks_.push_back(
        {[node](const std::stop_token& abandoned) { node->Start(abandoned); }, [node] { node->Stop(); }});
  }
  std::string NameOf(const void* node) const;

  const std::string name_;
  const std::shared_ptr<AudioBufferPool> pool_;
  std::vector<NodeEntry> nodes_;
  std::vector<Edge> edges_;
  std::vector<Hooks> hooks_;
  bool started_ = false;
};

}  // namespace talvo::pipeline
