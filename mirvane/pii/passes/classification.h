// Dates and amounts are personal only at times: a date of birth is, a day of delivery is not. The words
// around them decide.
#pragma once

#include <string_view>

#include "pii/passes/entity.h"

namespace talvo::nn {

// Decides anew about every entity: those that are no date and no amount are redacted. A year that follows
// shortly after a date without one becomes an entity of its own.
void classify_entities(const PIIRules& rules, std::string_view text, Entities& entities);

}  // namespace talvo::nn
