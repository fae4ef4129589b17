// The model that takes personal data out of a text: a network that gives each word piece a label, and the
// rules that its file may bring along.
#include <algorithm>
#include <memory>
#include <stdexcept>
#include <unordered_map>

#include "pii/markers.h"
#include "pii/passes/post_processor.h"
#include "pii/passes/redaction.h"
#include "pii/rules/section.h"
#include "runtime/h5_utils.h"
#include "runtime/log.h"
#include "text/bert_tokenizer.h"
#include "text/text_model_base.h"

namespace talvo::nn {
namespace {

// Redacts a text in steps: Redact takes out the placeholder bytes, masks the markers, normalizes,
// lets the input rules edit the text, has the network label it, replaces what was found and puts
// the markers back. BestLabels picks a label for each token, LabelSpans joins these to spans of
// whole words, and FindEntities cuts the spans at the sentinels. Entities hold offsets into the
// text as the input rules left it, so that text must not change between finding and replacing.
// Unloading resets the tokenizer, labels and rules, which also happens before each load and after
// a failed one.
constexpr std::int32_t kDefaultMaxPositionEmbeddings = 512;
constexpr const char* kRulesDataset = "postprocess_rules.json";
constexpr std::string_view kNoLabel = "O";

// Words in a row that have the same label.
struct Entity {
  Span span;
  // A view of a string in id2label_ or of kNoLabel, so it is valid only until the labels are
  // cleared.
  std::string_view label;
};

// The passes make their placeholders of the bytes 0 to 3.
std::string WithoutPlaceholderBytes(std::string text) {
  // The byte is taken as unsigned, since as a negative char each byte of "ü" would be below 3 and
  // be erased.
  std::erase_if(text, [](unsigned char byte) { return byte <= 3; });
  return text;
}

// For each token the number of the label that scores highest.
std::vector<std::int32_t> BestLabels(const Ort::Value& output) {
  const Ort::TensorTypeAndShapeInfo info = output.GetTensorTypeAndShapeInfo();
  const std::vector<std::int64_t> shape = info.GetShape();
  // The scores are read through a bare pointer below, so another element type or shape would make
  // it read the wrong memory.
  if (info.GetElementType() != ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT || shape.size() != 3 || shape[0] != 1)
    throw std::runtime_error("PII: the network gives no scores for each token and label");
  std::vector<std::int32_t> best;
  const float* row = output.GetTensorData<float>();
  // Each row holds one token's scores. Scores of 0.1, 0.7 and 0.2 give label 1, and on a tie the
  // lower number wins.
  for (std::int64_t token = 0; token < shape[1]; ++token, row += shape[2])
    best.push_back(static_cast<std::int32_t>(std::max_element(row, row + shape[2]) - row));
  return best;
}

class MirvanePII : public IPIIRedaction, private TextModelBase {
 public:
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey) override;
  Result<void> UnloadModel() override;
  Result<std::string> Redact(const std::string& text) override;

 private:
  void postModelLoad() override;
  void LoadPostProcessor(hid_t group);
  std::vector<Entity> LabelSpans(const std::string& text) const;
  Entities FindEntities(const std::string& text) const;

  BertTokenizer tokenizer_;
  std::unique_ptr<PIIPostProcessor> postprocessor_;  // null when the file has no rules
  std::int32_t max_positions_ = kDefaultMaxPositionEmbeddings;
  std::unordered_map<std::int32_t, std::string> id2label_;
};

Result<void> MirvanePII::LoadUnifiedModel(const std::string& path, const std::string& modelKey) {
  UnloadModel();
  const Result<void> loaded = TextModelBase::LoadUnifiedModel(path, modelKey);
  // A network with half of its labels would let personal data pass.
  if (!loaded.ok()) UnloadModel();
  return loaded;
}

Result<void> MirvanePII::UnloadModel() {
  // A load only adds labels and overwrites the settings that its file names, so without this reset
  // those of the last file would linger.
  tokenizer_ = {};
  postprocessor_.reset();
  max_positions_ = kDefaultMaxPositionEmbeddings;
  id2label_.clear();
  return TextModelBase::UnloadModel();
}

void MirvanePII::postModelLoad() {
  LoadTextModel([this](hid_t group) { LoadPostProcessor(group); });
  const nlohmann::json& config = text_model_op_->config_;
  Section(config).Read("max_position_embeddings", max_positions_);
  // For a JSON object the keys are the numbers as text; for an array items() gives the index as
  // the key, so a plain list of labels works too. A key that is no number, or a label that is no
  // text, throws.
  if (const auto labels = config.find("id2label"); labels != config.end())
    for (const auto& [id, label] : labels->items()) id2label_[std::stoi(id)] = label.get<std::string>();
  tokenizer_.loadVocab(text_model_op_->vocab_);
  LogInfo("PII: ready ({} labels)", id2label_.size());
}

void MirvanePII::LoadPostProcessor(hid_t group) {
  if (!has_parameter(group, kRulesDataset)) {
    LogWarning("PII: {} not found — postprocessing disabled", kRulesDataset);
    return;
  }
  const std::string rules = readDatasetBytes(group, kRulesDataset);
  postprocessor_ = std::make_unique<PIIPostProcessor>(rules);
  LogInfo("PII: loaded {} ({} bytes)", kRulesDataset, rules.size());
}

Result<std::string> MirvanePII::Redact(const std::string& text) {
  // This stands before the check for a model, so an empty text succeeds even when none is loaded.
  if (text.empty()) return text;
  if (!text_model_op_) {
    constexpr ErrorCode code = ErrorCode::MODEL_NOT_LOADED;
    LogError("PII: model not loaded [{}]", to_string(code));
    return code;
  }
  const std::string input = WithoutPlaceholderBytes(text);
  // Markers are masked before the text is normalized and labelled, so what stands inside "[<john
  // 12345>]" is neither changed nor redacted.
  const MaskedText masked = mask_markers(input);
  std::string written = normalize_pii_input(masked.text);
  if (postprocessor_) {
    // Both calls edit the text in place, so they must run before FindEntities takes its offsets.
    postprocessor_->apply_password_lookback(written);
    postprocessor_->apply_credential_deglue(written);
  }
  const Entities entities = FindEntities(written);
  const std::string redacted =
      postprocessor_ ? postprocessor_->run_postprocess(written, entities).first : redact(written, entities);
  return RestoreMarkers(redacted, masked.markers, input);
}

// The network sees only as much of the text as it has positions for.
std::vector<Entity> MirvanePII::LabelSpans(const std::string& text) const {
  BertEncoding encoding = tokenizer_.encode(text, max_positions_);
  const std::vector<std::int32_t> best = BestLabels(
      RunNetwork({{"input_ids", encoding.input_ids}, {"attention_mask", encoding.attention_mask}}).at(0));
  // Of a rare word the network may label only some pieces. The first label stands for the whole word.
  const std::vector<BertTokenizer::BasicToken> words = tokenizer_.basicTokenize(text);
  auto word = words.begin();
  std::vector<Entity> spans;
  std::string_view before = kNoLabel;
  for (std::size_t i = 0; i < std::min(best.size(), encoding.offsets.size()); ++i) {
    const auto [start, end] = encoding.offsets[i];
    // Tokens that stand for no text have the offsets 0 and 0, while a piece of the text can't end
    // at 0.
    const bool frames_the_text = end == 0;
    const bool is_in_last_span = !spans.empty() && static_cast<std::size_t>(start) < spans.back().span.end;
    // Skipping also leaves `before` alone, so another label on a later piece of the same word
    // doesn't split the span.
    if (frames_the_text || is_in_last_span) continue;
    const auto known = id2label_.find(best[i]);
    const std::string_view label = known == id2label_.end() ? kNoLabel : known->second;
    if (label != kNoLabel) {
      while (word->end <= start) ++word;
      // `before` starts as kNoLabel, so the first labelled word always opens a span and back()
      // exists. For "John Smith", both NAME, the first word opens a span at 0 and ends it at 4,
      // and the second only moves the end to 10.
      if (label != before) spans.push_back({{static_cast<std::size_t>(word->start), 0}, label});
      spans.back().span.end = word->end;
    }
    // An unlabelled word is recorded too, so two names with "and" between them become two spans.
    before = label;
  }
  return spans;
}

Entities MirvanePII::FindEntities(const std::string& text) const {
  Entities entities;
  for (const Entity& labelled : LabelSpans(text)) {
    // The network may give one label to words on both sides of a masked marker; cut there, each
    // side becomes an entity of its own.
    for (const Span& span : SplitAtSentinels(labelled.span, text)) {
      entities.push_back({std::string(labelled.label), static_cast<std::int32_t>(span.start),
                          static_cast<std::int32_t>(span.end), std::string(span.In(text)), "model"});
    }
  }
  return entities;
}

}  // namespace

IPIIRedaction* MirvanePIIRedaction_Create() {
  // The caller owns the object and has to delete it.
  return new MirvanePII;
}

}  // namespace talvo::nn
