// A part of a text that may be personal data: what network, finders and passes hand to one another.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "pii/rules/rules.h"

namespace talvo::nn {

struct PIIEntity {
  std::string tag_;         // a label of the network or the tag of a rule, in any letter case
  std::int32_t start_ = 0;  // byte offsets into the text that the post-processor was given
  std::int32_t end_ = 0;    // exclusive
  std::string text_;        // as it was found; empty for what a pass adds
  std::string source_;      // "model" or "postprocess"
  bool redact_ = true;      // false keeps it in clear
  std::string reason_;      // of the latest decision about `redact_`
};

using Entities = std::vector<PIIEntity>;

// A new entity that a rule found.
PIIEntity RuleEntity(std::string tag, Span span, std::string_view text = "");

std::string UpperTag(const PIIEntity& entity);
// Where the entity lies, as far as that is within the text.
Span SpanOf(const PIIEntity& entity, std::string_view text);
// What stands there, without the white space around it.
std::string TrimmedText(const PIIEntity& entity, std::string_view text);
// Is there at most white space between them?
bool DirectlyFollows(const PIIEntity& entity, const PIIEntity& before, std::string_view text);
std::string WordsBefore(const PIIEntity& entity, std::string_view text, const WordWindow& window);

// Entities that start at the same place keep their order.
void SortByStart(Entities& entities);
// The same, but there the longest comes first.
void SortByStartThenLength(Entities& entities);

}  // namespace talvo::nn
