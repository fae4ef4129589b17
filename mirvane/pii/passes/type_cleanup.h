// Passes for entities that can't be what their tag says: a name of one letter, a phone number too short to
// dial. They drop them or give them the tag that fits. Each does nothing without its section of the rules.
#pragma once

#include <string_view>

#include "pii/passes/entity.h"

namespace talvo::nn {

// Names, phone numbers, card numbers, and dates of birth written as bare digits. Without its own section it
// runs apply_name_number_cleanup.
void apply_entity_type_cleanup(const PIIRules& rules, std::string_view text, Entities& entities);
// Names that are all digits.
void apply_name_number_cleanup(const PIIRules& rules, std::string_view text, Entities& entities);
// Numbers that are all words, and names that are too short or one letter repeated.
void apply_entity_guards(const PIIRules& rules, std::string_view text, Entities& entities);
// A year right after a date is a date too.
void apply_year_absorption(const PIIRules& rules, std::string_view text, Entities& entities);

// Whether the entity is digits that the network calls a name.
bool IsNamedNumber(const PIIRules& rules, std::string_view text, const PIIEntity& entity);

}  // namespace talvo::nn
