// Passes that overrule an earlier decision about an entity. The rules say when.
#pragma once

#include <string_view>

#include "pii/passes/entity.h"

namespace talvo::nn {

// ---- These keep entities in clear ------------------------------------------------------------------------

// Those whose tag identifies nobody.
void apply_never_redact(const PIIRules& rules, std::string_view text, Entities& entities);
// Quantities such as "24h".
void apply_compact_duration_filter(const PIIRules& rules, std::string_view text, Entities& entities);
// The numbers of tickets and orders.
void apply_reference_id_filter(const PIIRules& rules, std::string_view text, Entities& entities);
// Versions of software, and IPv4 addresses that can't be one.
void apply_version_context_filter(const PIIRules& rules, std::string_view text, Entities& entities);

// ---- These redact digits that were kept in clear ---------------------------------------------------------

// Those near words such as "card".
void apply_cc_number_rescue(const PIIRules& rules, std::string_view text, Entities& entities);
// Those after words such as "PIN".
void apply_sensitive_numeric_context_booster(const PIIRules& rules, std::string_view text,
                                             Entities& entities);
// Long runs of them that were kept only because nothing spoke against it.
void apply_pure_number_rescue(const PIIRules& rules, std::string_view text, Entities& entities);

}  // namespace talvo::nn
