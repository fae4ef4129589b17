// The step from a list of entities to a text with tags.
//
// Entities that are to be redacted may overlap. They become one tag then: that of the first to start, or of
// the longest of those. Entities that only touch keep a tag each.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pii/passes/entity.h"

namespace talvo::nn {

std::string redact(std::string_view text, const Entities& entities);

// Dates that were judged harmless, hidden from the passes that would redact any date they find.
class KeptDates {
 public:
  // Like redact(), with a placeholder for each such date. Forgets the dates of the text before.
  std::string RedactAndHide(std::string_view text, const Entities& entities);
  // Puts the dates back where their placeholders are left.
  std::string Restore(std::string text) const;

 private:
  std::vector<std::string> dates_;  // by the numbers of their placeholders
};

}  // namespace talvo::nn
