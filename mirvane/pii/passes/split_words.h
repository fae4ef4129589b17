// Words that are redacted only in part. The patterns for addresses and passwords don't find a word around a tag, as in
// "tiger.[NUMBER]@gmail.com". So when all passes are through, the rest of such a word goes too.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pii/passes/entity.h"

namespace talvo::nn {

class SplitWords {
 public:
  // Looks for entities within an e-mail address, and for digits within any word that the network calls a name. The text
  // must outlive this.
  SplitWords(const PIIRules& rules, std::string_view text, const Entities& entities);

  std::string HideRests(std::string_view redacted) const;

 private:
  struct Rest {
    std::string_view before;
    std::string_view after;
  };

  template <typename Fits>
  bool IsRest(std::string_view part, Fits fits) const;

  std::vector<Rest> rests_;
};

}  // namespace talvo::nn
