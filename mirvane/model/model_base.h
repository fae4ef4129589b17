// What every model object is built on: the operator graph of one model key and the sequence that loads it.
//
// A model derives from its interface first and from MirvaneBase second, reads its own datasets in
// loadModelSpecificData, and runs the graph:
//
//   class MirvaneVoiceConverter : public IVoiceConverter, public MirvaneBase {
//     ...
//     if (!graph()) { log; return ErrorCode::MODEL_NOT_LOADED; }
//     PoolMatXf result = graph()->forward(context(), block);
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "mirvane/mirvane.h"
#include "operators/op.h"
#include "runtime/h5_id.h"
#include "runtime/inference_context.h"

namespace talvo::nn {

class MirvaneBase {
 public:
  MirvaneBase();
  virtual ~MirvaneBase();
  MirvaneBase(const MirvaneBase&) = delete;
  MirvaneBase& operator=(const MirvaneBase&) = delete;

  // Null pointers choose nothing: no speaker, and the execution settings that the file prefers. A failure
  // while the graph is built leaves no model loaded, one in postModelLoad or in the choice of the speaker
  // leaves the new one.
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey,
                                const SpeakerEmbeddingInfo* speaker, const LoadModelOptions* options);
  // Releases the graph. Everything else, the speaker's embedding among it, lasts into the next load.
  Result<void> UnloadModel();
  Result<std::uint32_t> GetInputFrequency();

 protected:
  // Called once per load, in this order. What they throw ends the load.
  virtual void setupModelCallback() {}
  // Only when the file has models. `group` is that of the chosen key.
  virtual void loadModelSpecificData(const H5Id<&H5Gclose>& group) = 0;
  virtual void postModelLoad() {}

  // Null while no model is loaded.
  const std::shared_ptr<op_interface::LegacyDynamicSequentialOp>& graph() const { return graph_; }
  InferenceContext& context() { return context_; }
  void setInputFrequency(std::uint32_t frequency) { input_frequency_ = frequency; }

 private:
  Result<void> Load(const std::string& path, const std::string& modelKey, const SpeakerEmbeddingInfo* speaker,
                    const LoadModelOptions* options);
  Result<void> TakeMetadata(const std::string& text);
  void ChooseExecution(const LoadModelOptions* options);
  Result<void> BuildGraph(hid_t file, const std::string& modelKey,
                          op_interface::LegacyDynamicSequentialOp& graph);

  std::uint32_t input_frequency_ = 0;
  std::shared_ptr<op_interface::LegacyDynamicSequentialOp> graph_;
  InferenceContext context_;
};

}  // namespace talvo::nn
