// Punctuation and capitals for the plain words of a transcript.
#pragma once

#include <string>
#include <unordered_map>

#include "text/text_model_base.h"
#include "text/wordpiece_tokenizer.h"

namespace talvo::nn {

class MirvanePnC : private TextModelBase {
 public:
  using TextModelBase::LoadUnifiedModel;
  using TextModelBase::UnloadModel;

  // The words with one blank between them. Without a loaded model the text comes back as it is. Throws when
  // the network fails.
  std::string Process(const std::string& text) const;

 private:
  void postModelLoad() override;

  using Labels = std::unordered_map<int, std::string>;

  WordPieceTokenizer tokenizer_;
  Labels punct_labels_;  // what to append
  Labels capit_labels_;
};

}  // namespace talvo::nn
