// See dynamic_op.h.
#include "operators/dynamic_op.h"

#include <stdexcept>

#include "operators/op_registry.h"
#include "runtime/h5_utils.h"
#include "runtime/log.h"
#include "runtime/release_assert.h"

namespace talvo::nn {
namespace {

// A group can be its own child, or be reached on many ways. Real graphs have a few operators.
constexpr int kDeepest = 64;
constexpr int kMostOperators = 1024;

// Counts an operator into its graph, and one level deeper while it is being loaded.
class Descent {
 public:
  explicit Descent(InferenceContext& ctx) : ctx_(ctx) {
    if (ctx.operator_depth == 0) ctx.operator_count = 0;
    if (ctx.operator_depth == kDeepest) throw std::runtime_error("operators are nested too deeply");
    if (ctx.operator_count == kMostOperators) throw std::runtime_error("too many operators");
    ++ctx.operator_depth;
    ++ctx.operator_count;
  }
  ~Descent() { --ctx_.operator_depth; }
  Descent(const Descent&) = delete;
  Descent& operator=(const Descent&) = delete;

 private:
  InferenceContext& ctx_;
};

// The load sequence creates these two itself. From a file the first would load its own group again and again.
bool IsForCodeOnly(const std::string& op_type) {
  return op_type == "LeftPadZerosOp" || op_type == "LegacyDynamicSequentialOp";
}

}  // namespace

void DynamicOp::load(InferenceContext& ctx, hid_t group) {
  const Descent descent(ctx);
  op_.reset();
  const std::string op_type = h5::retrieve_string_attribute(group, "op");
  RELEASE_ASSERT(op_type != "DynamicOp");
  const OpRegistry::Creator creator =
      IsForCodeOnly(op_type) ? nullptr : OpRegistry::getInstance().find(op_type);
  if (!creator) {
    LogCritical("Illegal creation: cannot find `{}` in the operator constructor registry", op_type);
    throw std::runtime_error("Failed to find constructor in the registry");
  }
  op_ = creator();
  LogTrace("loaded `{}` operator", op_type);
  op_->load(ctx, group);
}

void DynamicOp::resetStates() {
  if (op_) op_->resetStates();
}

DynamicOpInfo::DynamicOpInfo(hid_t group) {
  if (H5Lexists(group, "stages", H5P_DEFAULT) == 0) return;
  LogInfo("loading stages from h5 object.");
  stages_ = h5::retrieve_string_tableX2_dataset(group, "stages");
}

}  // namespace talvo::nn
