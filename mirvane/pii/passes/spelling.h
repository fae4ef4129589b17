// Passes for what is spelled out: "J, O, H, N" or "J as in Juliet".
#pragma once

#include <string>
#include <string_view>

#include "pii/passes/entity.h"

namespace talvo::nn {

// Lets an entity begin with the spelling of its first letter, when that stands right before it.
void expand_phonetic_spans(const PIIRules& rules, std::string_view text, Entities& entities);

// For a text that is redacted already: replaces spellings by "[SPELLED_PII]". One whose example words were
// taken for places or the like gets the most frequent of their tags instead.
std::string apply_spelled_pii(const PIIRules& rules, std::string text);

}  // namespace talvo::nn
