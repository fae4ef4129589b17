// The network of a text model with the data beside it. Text models load one after their graph:
//
//   auto op = std::make_unique<TextModelOp>();
//   op->load(context(), path, modelKey, {});
//
// The network is "onnx_models/KEY/MODEL_INT8", or "MODEL", or the first there is. The class reads the file;
// what the texts and the network's inputs mean is up to the model.
#pragma once

#include <functional>
#include <string>

#include <hdf5.h>
#include <nlohmann/json.hpp>

#include "runtime/onnx_session.h"

namespace talvo::nn {

class TextModelOp {
 public:
  // Reads more of the model's own group, which is open during the call only.
  using PostLoadHook = std::function<void(hid_t)>;

  // Once per object. An empty key takes the file's first model. Every failure is an exception, after which
  // the object is of no use.
  void load(const InferenceContext& ctx, const std::string& path, const std::string& modelKey,
            const PostLoadHook& hook);

  OnnxSession session_;
  nlohmann::json config_ = nlohmann::json::object();  // "config.json"
  std::string vocab_;                                 // "tokenizer/vocab.txt" and one NUL, or nothing
  std::string resolved_key_;

 private:
  void ReadModelGroup(hid_t file, const std::string& modelKey, const PostLoadHook& hook);
};

}  // namespace talvo::nn
