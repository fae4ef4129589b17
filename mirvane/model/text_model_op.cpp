// See text_model_op.h.
#include "model/text_model_op.h"

#include "runtime/h5_utils.h"
#include "runtime/json.h"
#include "runtime/log.h"
#include "runtime/release_assert.h"

namespace talvo::nn {
namespace {

std::string ChooseVariant(hid_t variants) {
  for (const char* name : {"MODEL_INT8", "MODEL"})
    if (has_parameter(variants, name)) return name;
  return memberName(variants, 0);
}

}  // namespace

void TextModelOp::load(const InferenceContext& ctx, const std::string& path, const std::string& modelKey,
                       const PostLoadHook& hook) {
  const auto file = openModelFile(path);
  // Has to come first, because it sets resolved_key_, under which the network is looked up below.
  ReadModelGroup(file.id, modelKey, hook);

  // H5Lexists returns a negative number on failure, so the comparison with 0 is needed: taken as a
  // truth value, a failure would pass for a link.
  RELEASE_ASSERT(H5Lexists(file.id, "onnx_models", H5P_DEFAULT) > 0);
  const auto onnx_root = openGroup(file.id, "onnx_models");
  RELEASE_ASSERT(H5Lexists(onnx_root.id, resolved_key_.c_str(), H5P_DEFAULT) > 0);
  const auto variants = openGroup(onnx_root.id, resolved_key_);
  LogInfo("{}: loading ONNX model from '{}'", resolved_key_, path);
  session_.load(ctx, openGroup(variants.id, ChooseVariant(variants.id)).id);
  LogInfo("{}: ONNX session loaded ({} inputs, {} outputs)", resolved_key_, session_.inputNames.size(),
          session_.outputNames.size());
}

void TextModelOp::ReadModelGroup(hid_t file, const std::string& modelKey, const PostLoadHook& hook) {
  const auto models_group = openGroup(file, "models");
  resolved_key_ = modelKey;
  if (modelKey.empty()) {
    hsize_t n = 0;
    // One model or more will do, whereas MirvaneBase refuses an empty key unless there is exactly
    // one.
    RELEASE_ASSERT(H5Gget_num_objs(models_group.id, &n) >= 0 && n >= 1);
    resolved_key_ = memberName(models_group.id, 0);
  }
  const auto group = openGroup(models_group.id, resolved_key_);
  // The configuration and the vocabulary are optional; without them config_ stays an empty object
  // and vocab_ an empty text.
  if (has_parameter(group.id, "config.json"))
    config_ = ParseJson(loadCompressedString(group.id, "config.json"));
  if (has_parameter(group.id, "tokenizer")) {
    const auto tokenizer = openGroup(group.id, "tokenizer");
    if (has_parameter(tokenizer.id, "vocab.txt")) {
      vocab_ = loadCompressedString(tokenizer.id, "vocab.txt");
      LogInfo("{}: loaded vocab ({} bytes)", resolved_key_, vocab_.size());
    }
  }
  // Calling an empty std::function would throw. The hook runs before the network is loaded, so it
  // can't use session_ yet.
  if (hook) hook(group.id);
}

}  // namespace talvo::nn
