// Passes that make a redacted text easier to read: fewer and plainer tags.
#pragma once

#include <string>
#include <string_view>

#include "pii/rules/rules.h"

namespace talvo::nn {

// The document's rewriting rules. After them a run of tags with an address or the like in it becomes that one
// tag: "[USERNAME].[EMAIL]" reads "[EMAIL]".
std::string apply_cleanup(const PIIRules& rules, std::string text);

// Tags become their categories, and repeats one tag: "[FIRSTNAME] [LASTNAME]" reads "[NAME]".
std::string normalize_tags(const PIIRules& rules, std::string_view text);

// Groups of categories become the one that the rules prefer: "[NAME] at [EMAIL]" reads "[EMAIL]".
std::string apply_tag_collapse(const PIIRules& rules, std::string text);

// Puts back an "um" that was taken for personal data, as long as each word of the input still has its place.
std::string restore_fillers(const PIIRules& rules, std::string_view input, std::string redacted);

}  // namespace talvo::nn
