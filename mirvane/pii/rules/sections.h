// The readers of the document's sections, for LoadRules. Each takes the whole document and fills its share of
// the rules.
#pragma once

#include "pii/rules/rules.h"
#include "pii/rules/section.h"

namespace talvo::nn {

void ReadOutputSections(const Section& document, PIIRules& rules);
void ReadCredentialSections(const Section& document, PIIRules& rules);
void ReadFinderSections(const Section& document, PIIRules& rules);
void ReadContextSection(const Section& document, PIIRules& rules);
void ReadFilterSections(const Section& document, PIIRules& rules);

}  // namespace talvo::nn
