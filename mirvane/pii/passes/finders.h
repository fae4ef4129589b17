// Finds by patterns what a network tends to miss: dates, amounts and numbers.
#pragma once

#include <string_view>

#include "pii/passes/entity.h"

namespace talvo::nn {

// The entities of the network and those of the rules in one list, sorted by start and without overlaps.
Entities FindAllEntities(const PIIRules& rules, std::string_view text, Entities model_entities);

// Both are sorted by start.
Entities find_date_entities(const PIIRules& rules, std::string_view text);
Entities find_number_entities(const PIIRules& rules, std::string_view text);

// Of entities that overlap one stays: the first to start, then the longest, then the network's. It reaches to
// the end of the others.
Entities merge_entities(const PIIRules& rules, Entities model_entities, const Entities& rule_entities);

// For a text that is redacted already: writes tags over the dates that are left in it.
std::string apply_date_catchall(const PIIRules& rules, std::string text);

}  // namespace talvo::nn
