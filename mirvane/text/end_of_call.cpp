// The model that tells whether a call is ending, from the last utterance and those around it.
#include <stdexcept>

#include <nlohmann/json.hpp>

#include "runtime/json.h"
#include "runtime/log.h"
#include "text/bert_tokenizer.h"
#include "text/eoc_window.h"
#include "text/text_model_base.h"

namespace talvo::nn {
namespace {

struct EOCModelMetadata {
  int max_seq_length = 256;
  float outbound_threshold = 0.97F;  // for the agent
  float inbound_threshold = 0.99F;   // for the customer
  std::string future_marker = ">>FUTURE>>";
};

void from_json(const nlohmann::json& document, EOCModelMetadata& metadata) {
  // Back to the defaults first, so that nothing of an earlier model stays and a null document
  // leaves a complete set.
  metadata = {};
  if (document.is_null()) return;
  ReadMember(document, "MaxSeqLength", metadata.max_seq_length);
  ReadMember(document, "OutboundThreshold", metadata.outbound_threshold);
  ReadMember(document, "InboundThreshold", metadata.inbound_threshold);
  ReadMember(document, "FutureMarker", metadata.future_marker);
}

// The model's entry in the file's metadata or, without one, the metadata itself. Unusable settings are as
// good as none: the model works without.
EOCModelMetadata ReadSettings(const std::string& path, const std::string& key) {
  // A file without metadata is normal and gives the defaults silently; only metadata that can't be
  // used is worth a warning.
  const Result<std::string> text = GetFileMetadata(path);
  if (!text.ok() || text.value().empty()) return {};
  try {
    const nlohmann::json document = ParseJson(text.value());
    const auto models = document.find("models");
    // contains() is false when "models" is no object, so at() below can't fail. With an entry for
    // "a" only, key "b" reads its settings from the top level.
    const bool has_entry = models != document.end() && models->contains(key);
    return (has_entry ? models->at(key) : document).get<EOCModelMetadata>();
  } catch (const std::exception& error) {
    LogWarning("EOC: could not parse root metadata: {}", error.what());
    return {};
  }
}

// The base is private, so users see the interface alone and the load and unload calls have to be
// passed on by hand.
class MirvaneEOC : public IEOC, private TextModelBase {
 public:
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey) override {
    return TextModelBase::LoadUnifiedModel(path, modelKey);
  }
  Result<void> UnloadModel() override { return TextModelBase::UnloadModel(); }

  Result<EOCScore> Score(const std::vector<EOCUtterance>& past, const EOCUtterance& current,
                         const std::vector<EOCUtterance>& future) override;

 private:
  void postModelLoad() override;

  BertTokenizer tokenizer_;
  EOCModelMetadata settings_;
};

void MirvaneEOC::postModelLoad() {
  // Must come first: the key and the vocabulary below are read from text_model_op_.
  LoadTextModel();
  const std::string& key = text_model_op_->resolved_key_;
  if (text_model_op_->vocab_.empty()) {
    LogWarning("EOC: vocab.txt not present under /models/{}/tokenizer/", key);
  } else {
    tokenizer_.loadVocab(text_model_op_->vocab_);
    // The window contains "[SEP]" as plain text. Without this set it would fall apart into "[",
    // "SEP" and "]". No entry is the beginning of another, as the tokenizer requires.
    tokenizer_.special_tokens_ = {"[CLS]", "[SEP]", "[PAD]", "[UNK]", "[MASK]"};
  }
  // Uses the resolved key, not the one that the caller passed, to find the model's entry.
  settings_ = ReadSettings(context().model_path, key);
  LogInfo(
      "EOC: ready (model_key='{}', max_seq={}, outbound_thr={:.4f}, inbound_thr={:.4f}, future_marker='{}')",
      key, settings_.max_seq_length, settings_.outbound_threshold, settings_.inbound_threshold,
      settings_.future_marker);
}

// Joins the utterances into one text, encodes it, runs the network and compares its first output
// value with the threshold of the current speaker. A missing model is reported by code, an
// unusable output by exception.
Result<EOCScore> MirvaneEOC::Score(const std::vector<EOCUtterance>& past, const EOCUtterance& current,
                                   const std::vector<EOCUtterance>& future) {
  if (!text_model_op_) {
    constexpr ErrorCode code = ErrorCode::MODEL_NOT_LOADED;
    LogError("EOC::Score: model not loaded [{}]", to_string(code));
    return code;
  }
  // What is cut off is what lies farthest from the current utterance.
  const TruncationSide side = future.empty() ? TruncationSide::Left : TruncationSide::Right;
  BertEncoding encoding = tokenizer_.encode(build_eoc_window(past, current, future, settings_.future_marker),
                                            settings_.max_seq_length, side);
  const std::vector<Ort::Value> outputs =
      RunNetwork({{"input_ids", encoding.input_ids}, {"attention_mask", encoding.attention_mask}});
  const Ort::TensorTypeAndShapeInfo info = outputs.at(0).GetTensorTypeAndShapeInfo();
  // Has to precede the read below, which takes the first element as a float without looking at
  // type or size.
  if (info.GetElementType() != ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT || info.GetElementCount() == 0) {
    throw std::runtime_error("EOC: the network gives no probability");
  }
  const float probability = *outputs[0].GetTensorData<float>();
  // Only the current speaker's channel counts. With the defaults, 0.98 is an ending from the agent
  // (0.97) but not from the customer (0.99). A probability equal to the threshold is an ending.
  const float threshold =
      current.channel == EOCChannel::Agent ? settings_.outbound_threshold : settings_.inbound_threshold;
  return EOCScore{probability, probability >= threshold};
}

}  // namespace

IEOC* MirvaneEOC_Create() {
  return new MirvaneEOC;
}

}  // namespace talvo::nn
