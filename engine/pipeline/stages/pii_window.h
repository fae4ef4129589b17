// The redaction of one turn among its neighbours. The PII model gets them as one text, with a
// separator between them that it leaves alone, and its answer is cut apart there again:
//
//   "my name is [<DEL>] john [<DEL>] thank you"  ->  "my name is", "[NAME]", "thank you"
#pragma once

#include <cstddef>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "mirvane/mirvane.h"
#include "pipeline/stages/model_manager.h"

namespace talvo::pipeline {

// The texts of turns, in the order in which they were said.
struct PiiWindow {
  std::vector<std::string> past;
  std::string held;
  std::vector<std::string> future;
};

struct RedactedWindow {
  std::string held;
  std::vector<std::string> future;  // one for each turn of the window, or none
};

// When the model fails or its answer can't be cut apart, it is asked about the held turn alone; when that
// fails too, the turn reads "[REDACTED]". So it does once `abandoned` is requested, without asking. Never
// throws.
RedactedWindow Redact(ModelManager<nn::IPIIRedaction>& model, const PiiWindow& window,
                      const std::stop_token& abandoned);

std::size_t CountWords(std::string_view text);

// How many of the numbers in `text`, of three digits or more, can still be read in its redaction `candidate`.
std::size_t CredentialLeakScore(std::string_view text, std::string_view candidate);

}  // namespace talvo::pipeline
