// Tests of passes as tables: a text with what the network found in it, and what the rules make of it.
//
//   ExpectRedactions(R"("never_redact_tags": ["CITY"])", {{"{NAME:Ann} of {CITY:Rome}", "[NAME] of Rome"}});
#pragma once

#include <initializer_list>
#include <string>
#include <utility>

#include <gtest/gtest.h>

#include "pii/passes/post_processor.h"
#include "pii/rules/test_document.h"
#include "text/pattern.h"

namespace talvo::nn {

// Reads "{LABEL:words}" as an entity of the network.
struct LabelledText {
  explicit LabelledText(std::string labelled) : text(std::move(labelled)) {
    static const Pattern label(R"(\{(\w+):([^}]*)\})");
    while (const auto match = label.Find(text)) {
      const std::string words(match->Text(2));
      const auto start = static_cast<std::int32_t>(match->Start());
      const auto end = static_cast<std::int32_t>(match->Start() + words.size());
      entities.push_back({std::string(match->Text(1)), start, end, words, "model"});
      text.replace(match->Start(), match->Text().size(), words);
    }
  }

  std::string text;
  Entities entities;
};

struct RedactionCase {
  std::string labelled;
  std::string redacted;
};

// `changes` as for TestDocument.
inline void ExpectRedactions(const std::string& changes, std::initializer_list<RedactionCase> cases) {
  const PIIPostProcessor rules(TestDocument(changes));
  for (const auto& [labelled, redacted] : cases) {
    const LabelledText input(labelled);
    EXPECT_EQ(rules.run_postprocess(input.text, input.entities).first, redacted)
        << labelled << "\nwith " << changes;
  }
}

}  // namespace talvo::nn
