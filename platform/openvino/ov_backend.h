// Runs networks in OpenVINO's intermediate representation: the XML text of a model and its binary weights.
//
//   const std::unique_ptr<OvBackend> network = CompileOvModel(xml, weights, 1);
//   network->SetInput("input", {"f32", {1, 160}, samples});
//   network->Infer();
//   OvTensor output = network->Output("output");
//
// OpenVINO itself can't be built here. What stands behind this interface until it can is told in
// stand_in.cpp. All failures are standard exceptions.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace talvo::openvino {

// A look at the values of someone else. Element types have OpenVINO's names: "f32", "i64", "f16".
struct OvTensor {
  std::string element_type;
  std::vector<std::int64_t> shape;
  const void* data = nullptr;
};

// An input or output by its name.
struct OvPort {
  std::string name;
  std::string element_type;
  std::vector<std::int64_t> shape;
};

class OvBackend {
 public:
  virtual ~OvBackend() = default;

  // In the model's order.
  virtual const std::vector<OvPort>& Inputs() const = 0;
  virtual const std::vector<OvPort>& Outputs() const = 0;

  // The values must stay where they are until Infer() has returned. An input that is never set is zero.
  virtual void SetInput(const std::string& name, const OvTensor& tensor) = 0;
  virtual void Infer() = 0;
  // Valid until the next call of Infer().
  virtual OvTensor Output(const std::string& name) const = 0;
};

// For the processor, with low latency for a single stream. The weights are read in place as long as the model
// lives.
std::unique_ptr<OvBackend> CompileOvModel(std::string_view xml, std::string_view weights, int threads);

}  // namespace talvo::openvino
