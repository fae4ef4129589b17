// The part of a conversation that the end-of-call network reads.
#pragma once

#include <string>
#include <vector>

#include "mirvane/mirvane.h"

namespace talvo::nn {

// "agent: hello [SEP] customer: bye", and after the marker what came later, if anything did.
std::string build_eoc_window(const std::vector<EOCUtterance>& past, const EOCUtterance& current,
                             const std::vector<EOCUtterance>& future, const std::string& marker);

}  // namespace talvo::nn
