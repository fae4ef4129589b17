// Passes for passwords and e-mail addresses. Each does nothing without its section of the rules.
#pragma once

#include <string>
#include <string_view>

#include "pii/passes/entity.h"

namespace talvo::nn {

// ---- Before the network sees the text --------------------------------------------------------------------

// Where the talk is of a password, joins the two pieces into which speech recognition has cut it.
std::string apply_password_lookback(const PIIRules& rules, std::string text);
// Parts a password from the words that it was glued to.
std::string apply_credential_deglue(const PIIRules& rules, std::string text);

// ---- On the entities -------------------------------------------------------------------------------------

// People say a password twice. Adds an entity for what follows one closely and looks like a password, or
// begins with the same letters.
void apply_password_repeat_redaction(const PIIRules& rules, std::string_view text, Entities& entities);

// ---- On the redacted text --------------------------------------------------------------------------------

// Redacts what is announced as a password, with the rest of its sentence.
std::string apply_password_fallback(const PIIRules& rules, std::string text);
std::string apply_email(const PIIRules& rules, std::string text);

}  // namespace talvo::nn
