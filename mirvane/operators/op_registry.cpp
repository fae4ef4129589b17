// See op_registry.h. The types are listed here, rather than registering themselves, so that none is lost when
// the library is linked from archives.
#include "operators/op_registry.h"

#include <stdexcept>

#include "operators/branch_ops.h"
#include "operators/copy_op.h"
#include "operators/dynamic_op.h"
#include "operators/left_pad_zeros_op.h"
#include "operators/onnx_runtime_op.h"
#include "operators/openvino_runtime_op.h"
#include "operators/sequence_ops.h"
#include "operators/shared_onnx_model_op.h"
#include "operators/silero_vad_op.h"

namespace talvo::nn {

OpRegistry::OpRegistry() {
  op<CopyOp>("CopyOp");
  op<DynamicConcatOp>("DynamicConcatOp");
  op<DynamicMulOp>("DynamicMulOp");
  op<DynamicOp>("DynamicOp");
  op<DynamicResidualOp>("DynamicResidualOp");
  op<LeftPadZerosOp>("LeftPadZerosOp");
  op<LegacyDynamicSequentialOp>("LegacyDynamicSequentialOp");
  op<DynamicSequentialOp>("DynamicSequentialOp");
  op<OnnxRuntimeOp>("OnnxRuntimeOp");
  op<OpenVINORuntimeOp>("OpenVINORuntimeOp");
  op<SileroVadOp>("SileroVadOp");
  op<SharedONNXModelOp>("SharedONNXModelOp");
}

const OpRegistry& OpRegistry::getInstance() {
  // Never destroyed: a model may still be loading while the process ends.
  static const OpRegistry& registry = *new OpRegistry;
  return registry;
}

OpRegistry::Creator OpRegistry::find(std::string_view name) const {
  const auto found = creators_.find(name);
  return found == creators_.end() ? nullptr : found->second;
}

std::shared_ptr<Op> Op::create(std::string_view type) {
  const OpRegistry::Creator creator = OpRegistry::getInstance().find(type);
  if (!creator) throw std::out_of_range("no operator of that type");
  return creator();
}

}  // namespace talvo::nn
