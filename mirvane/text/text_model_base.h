// What the models that work on words share: a network with its vocabulary and settings, stored beside the
// operator graph that every model has.
//
//   class MirvaneEOC : public IEOC, private TextModelBase {
//     void postModelLoad() override {
//       LoadTextModel();
//       tokenizer_.loadVocab(text_model_op_->vocab_);
//     }
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "model/model_base.h"
#include "model/text_model_op.h"

namespace talvo::nn {

class TextModelBase : public MirvaneBase {
 public:
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey);
  Result<void> UnloadModel();

 protected:
  // One row of whole numbers for the network's input of that name.
  struct Input {
    std::string_view name;
    std::vector<std::int64_t>& values;
  };

  // For postModelLoad; the hook reads what else the model keeps in its group. Throws what went wrong.
  void LoadTextModel(const TextModelOp::PostLoadHook& hook = {});
  // All outputs of the network, in its own order. Inputs that it doesn't have are left out.
  std::vector<Ort::Value> RunNetwork(const std::vector<Input>& inputs) const;

  void loadModelSpecificData(const H5Id<&H5Gclose>&) override {}

  std::string model_key_;
  std::unique_ptr<TextModelOp> text_model_op_;  // null unless it is completely loaded
};

}  // namespace talvo::nn
