// The order in which a pipeline's nodes start, stop and go.
#include "pipeline/graph/pipeline.h"

namespace talvo::pipeline {

Pipeline::Pipeline(std::string name, std::size_t pool_size, std::size_t max_samples)
    : name_(std::move(name)), pool_(AudioBufferPool::Create(pool_size, max_samples)) {}

Pipeline::~Pipeline() {
  Stop();
  while (!nodes_.empty()) nodes_.pop_back();
}

void Pipeline::Start(const std::stop_token& abandoned) {
  if (started_) return;
  started_ = true;  // first, so that Stop() ends the threads before one that the system refuses
  for (const Hooks& hooks : hooks_) hooks.start_(abandoned);
}

void Pipeline::Stop() {
  if (!started_) return;
  for (auto hooks = hooks_.rbegin(); hooks != hooks_.rend(); ++hooks) hooks->stop_();
  started_ = false;
}

std::string Pipeline::NameOf(const void* node) const {
  for (const NodeEntry& entry : nodes_)
    if (entry.owner_.get() == node) return entry.name_;
  return "unknown";
}

}  // namespace talvo::pipeline
