// The operators that a model's graph is made of.
//
// An operator turns one matrix into another. It is created by the name of its type, loaded once from its
// group of the model file, and then called for block after block of one stream:
//
//   const std::shared_ptr<Op> op = Op::create("CopyOp");
//   op->load(ctx, group);
//   PoolMatXf result = op->forward(ctx, block);
//
// The types are listed in op_registry.cpp. Operators report failures by exceptions. A result that doesn't fit
// what follows is a failure like any other: the graph comes from a file and may be wrong.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include <hdf5.h>

#include "runtime/inference_context.h"

namespace talvo::nn {

// `data` holds exactly rows x cols values, row after row. Sound is a single row.
struct PoolMatXf {
  std::uint64_t rows = 0;
  std::uint64_t cols = 0;
  std::vector<float> data;
};

class Op {
 public:
  Op() = default;
  virtual ~Op() = default;
  Op(const Op&) = delete;
  Op& operator=(const Op&) = delete;

  // A new operator, still to be loaded. Throws std::out_of_range for an unknown type.
  static std::shared_ptr<Op> create(std::string_view type);

  // Reads parameters and children from the operator's group.
  virtual void load(InferenceContext& ctx, hid_t group) = 0;
  virtual PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) = 0;
  // Forgets what was carried over from earlier blocks.
  virtual void resetStates() {}
};

namespace op_interface {

// The root of every graph. Its children are appended in code, not read from the file.
class LegacyDynamicSequentialOp : public Op {
 public:
  virtual void append(std::shared_ptr<Op>&& op) = 0;
  // Shows the callback every child's result, with the number of the child.
  virtual void setCallback(std::function<void(const PoolMatXf&, int)>&& callback) = 0;
};

}  // namespace op_interface
}  // namespace talvo::nn
