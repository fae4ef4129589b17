// See pnc.h.
#include "text/pnc.h"

#include <array>
#include <cstdint>
#include <stdexcept>

#include "text/ascii.h"
#include "text/pnc_windows.h"

namespace talvo::nn {
namespace {

// The configuration maps each label to its number. The network answers with numbers, so the table
// is turned round here. A missing entry is no error: a network may lack that kind of label.
void ReadLabels(const nlohmann::json& config, const char* name,
                std::unordered_map<int, std::string>& labels) {
  const auto ids = config.find(name);
  if (ids == config.end()) return;
  // Asked for an int, the JSON library would take true and false as well.
  for (const auto& [label, id] : ids->items()) labels[static_cast<int>(id.get<std::int64_t>())] = label;
}

// Null when the label changes nothing.
const std::string* LabelOf(const std::unordered_map<int, std::string>& labels, int id) {
  // A number without a label counts like "O". That covers the -1 that WordLabels::Best gives for a
  // word without probabilities. The pointer leads into the map and holds as long as the entry
  // does.
  const auto found = labels.find(id);
  return found == labels.end() || found->second == "O" ? nullptr : &found->second;
}

void AddHead(const Ort::Value& head, const Segment& window, WordLabels& labels) {
  const Ort::TensorTypeAndShapeInfo info = head.GetTensorTypeAndShapeInfo();
  const std::vector<std::int64_t> shape = info.GetShape();
  const auto length = static_cast<std::int64_t>(window.input_ids.size());
  // The data is read below as a bare pointer without a length, so the shape has to be right first:
  // one batch, one row for each token of the window, at least one label. A window of 64 tokens
  // with 5 labels needs 1 x 64 x 5 floats.
  if (info.GetElementType() != ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT || shape.size() != 3 || shape[0] != 1 ||
      shape[1] != length || shape[2] < 1) {
    throw std::runtime_error("PnC: the network's output doesn't fit its input");
  }
  labels.Add(window, head.GetTensorData<float>(), static_cast<std::size_t>(shape[2]));
}

}  // namespace

void MirvanePnC::postModelLoad() {
  LoadTextModel();
  const nlohmann::json& config = text_model_op_->config_;
  config.value("max_seq_length", 0);  // the windows have one length; what is no number still tells of damage
  tokenizer_.do_lower_case_ = config.value("do_lower_case", true);
  ReadLabels(config, "punct_label_ids", punct_labels_);
  ReadLabels(config, "capit_label_ids", capit_labels_);
  if (!text_model_op_->vocab_.empty()) tokenizer_.loadVocab(text_model_op_->vocab_);
}

std::string MirvanePnC::Process(const std::string& text) const {
  if (!text_model_op_) return text;
  TokenizedQuery query = tokenize_query(tokenizer_, text);
  // A text of nothing but white space ends here; CutWindows would still make one window of it.
  if (query.words.empty()) return "";

  std::array<WordLabels, 2> heads;  // punctuation, and capitals if the network has them
  for (Segment& window : CutWindows(query, tokenizer_)) {
    const std::vector<Ort::Value> outputs = RunNetwork({{"input_ids", window.input_ids},
                                                        {"attention_mask", window.attention_mask},
                                                        {"token_type_ids", window.token_type_ids}});
    // With a single output the second entry stays empty. Best then gives -1 for each word and no
    // capitals are set.
    for (std::size_t i = 0; i < heads.size() && i < outputs.size(); ++i)
      AddHead(outputs[i], window, heads[i]);
  }

  std::string result;
  for (std::size_t i = 0; i < query.words.size(); ++i) {
    std::string& word = query.words[i];
    // Which label it is doesn't matter, only that it isn't "O". Just the first byte is replaced,
    // and words come from splitting at white space, so there is one.
    if (LabelOf(capit_labels_, heads[1].Best(i))) word.replace(0, 1, to_upper(word.substr(0, 1)));
    // The label's name is itself the mark: "." turns "bye" into "bye.".
    if (const std::string* mark = LabelOf(punct_labels_, heads[0].Best(i))) word += *mark;
    if (i > 0) result += ' ';
    result += word;
  }
  return result;
}

}  // namespace talvo::nn
