// Operators one after the other, each fed with the result of the one before.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "operators/dynamic_op.h"
#include "operators/op.h"

namespace talvo::nn {

// The children are the groups "0", "1", "2" and so on; nothing else may be in the sequence's group.
template <typename T>
class RepeatOp : public Op {
 public:
  void load(InferenceContext& ctx, hid_t group) override;
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;
  void resetStates() override;

 private:
  std::vector<std::shared_ptr<T>> ops_;
};

class DynamicSequentialOp : public RepeatOp<DynamicOp> {};

// The root of a graph; see op_interface.
class LegacyDynamicSequentialOp : public op_interface::LegacyDynamicSequentialOp {
 public:
  void load(InferenceContext&, hid_t) override {}
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;
  void resetStates() override;
  void append(std::shared_ptr<Op>&& op) override { ops_.push_back(std::move(op)); }
  void setCallback(std::function<void(const PoolMatXf&, int)>&& callback) override {
    callback_ = std::move(callback);
  }

 private:
  std::vector<std::shared_ptr<Op>> ops_;
  std::function<void(const PoolMatXf&, int)> callback_;
};

}  // namespace talvo::nn
