// See shared_onnx_model_op.h.
#include "operators/shared_onnx_model_op.h"

#include <stdexcept>
#include <string>

#include "operators/onnx_runtime_op.h"
#include "operators/openvino_runtime_op.h"
#include "runtime/h5_utils.h"

namespace talvo::nn {
namespace {

// A network's group holds it directly or in one of its children, where the first counts.
std::string FindNetwork(hid_t group) {
  // In HDF5 "." names the group itself, so the caller can open whatever comes back in the same
  // way, be it this group or a child.
  if (has_parameter(group, "model_graph")) return ".";
  hsize_t count = 0;
  H5Gget_num_objs(group, &count);
  for (hsize_t i = 0; i < count; ++i) {
    std::string name = memberName(group, i);
    H5G_stat_t member{};
    // Links are not followed (false), so a soft link is reported as a link and passed over, as are
    // datasets, which can't be opened as groups. The temporary that holds the opened group lives
    // until the whole condition is evaluated, so its id can be used by has_parameter.
    if (H5Gget_objinfo(group, name.c_str(), false, &member) >= 0 && member.type == H5G_GROUP &&
        has_parameter(openGroup(group, name).id, "model_graph"))
      return name;
  }
  // Finding nothing isn't reported here: the group itself is returned, and the network's own load
  // meets the lack of a model.
  return ".";
}

}  // namespace

// Reads the name and the runtime from the operator's own group, then looks the network up in the
// model file, which it opens by the path in the context. An early return leaves network_ empty;
// that shows only when forward is called.
void SharedONNXModelOp::load(InferenceContext& ctx, hid_t group) {
  if (!has_parameter(group, "model_name")) return;
  const std::string name = readDatasetBytes(group, "model_name");
  // Without a "runtime_type", or with any value but exactly "openvino", ONNX Runtime is used.
  const bool on_openvino =
      has_parameter(group, "runtime_type") && readDatasetBytes(group, "runtime_type") == "openvino";

  const auto file = openModelFile(ctx.model_path);
  if (!has_parameter(file.id, "onnx_models")) return;
  const auto networks = openGroup(file.id, "onnx_models");
  const auto named = openGroup(networks.id, name);
  const auto network = openGroup(named.id, FindNetwork(named.id));
  if (on_openvino) {
    network_ = std::make_unique<OpenVINORuntimeOp>();
  } else {
    network_ = std::make_unique<OnnxRuntimeOp>();
  }
  // The handles of the file and its groups stay in scope until this call returns, since the
  // network reads from its group during it.
  network_->load(ctx, network.id);
}

PoolMatXf SharedONNXModelOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  // Reached when load has not run or has returned early.
  if (!network_) throw std::runtime_error("the operator has no network");
  return network_->forward(ctx, input);
}

void SharedONNXModelOp::resetStates() {
  // Unlike forward, a reset without a network is no error, so a whole graph can be reset whatever
  // was loaded.
  if (network_) network_->resetStates();
}

}  // namespace talvo::nn
