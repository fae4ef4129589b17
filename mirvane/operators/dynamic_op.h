// The placeholder for every operator that a model file describes: it reads the type from the attribute "op"
// of the group and wraps an operator of that type.
#pragma once

#include <string>
#include <tuple>
#include <vector>

#include "operators/op.h"

namespace talvo::nn {

class DynamicOp : public Op {
 public:
  void load(InferenceContext& ctx, hid_t group) override;
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override {
    return op_->forward(ctx, input);
  }
  void resetStates() override;

 private:
  std::shared_ptr<Op> op_;
};

// The table "stages" of an operator's group, pairs of texts; empty when there is none.
class DynamicOpInfo {
 public:
  explicit DynamicOpInfo(hid_t group);
  const std::vector<std::tuple<std::string, std::string>>& stages() const { return stages_; }

 private:
  std::vector<std::tuple<std::string, std::string>> stages_;
};

}  // namespace talvo::nn
