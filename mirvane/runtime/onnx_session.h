// One network on ONNX Runtime.
//
//   OnnxSession session;
//   session.load(ctx, group);                                    // the group holds "model_graph"
//   std::vector<Ort::Value> outputs = session.run(session.inputNames, inputs, session.outputNames);
//
// Failures are exceptions: Ort::Exception, or those of the dataset readers. After one in load() the object is
// of no use; to load another network take a new object.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include <hdf5.h>
#include <onnxruntime_cxx_api.h>

#include "runtime/inference_context.h"

namespace talvo::nn {

class OnnxSession {
 public:
  // In the network's order.
  std::vector<const char*> inputNames;
  std::vector<const char*> outputNames;

  // The group may override the context's provider ("use_execution_provider") and number of threads
  // ("num_threads").
  void load(const InferenceContext& ctx, hid_t group);

  // One result for each output name. The inputs belong to the names at the same places.
  std::vector<Ort::Value> run(const std::vector<const char*>& inputNames,
                              const std::vector<Ort::Value>& inputs,
                              const std::vector<const char*>& outputNames) const;
  // The same into `outputs`: one that is there already is written to and must have the right type and shape,
  // an empty one is made.
  void run(const std::vector<const char*>& inputNames, const std::vector<Ort::Value>& inputs,
           const std::vector<const char*>& outputNames, std::vector<Ort::Value>& outputs) const;

  // -1 stands for a dimension without a fixed size. These throw for inputs and outputs that are no tensors.
  std::vector<std::int64_t> getInputShape(std::size_t index) const;
  std::vector<std::int64_t> getOutputShape(std::size_t index) const;
  ONNXTensorElementDataType getInputElementType(std::size_t index) const;
  ONNXTensorElementDataType getOutputElementType(std::size_t index) const;

  // A text that the network carries along; empty when there is none.
  std::string getCustomMetadataValue(const std::string& key) const;

 private:
  void cacheNameMetadata();

  std::unique_ptr<Ort::Session> session_;
  std::vector<std::string> names_;  // the texts of inputNames, then of outputNames
};

}  // namespace talvo::nn
