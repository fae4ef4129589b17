// Which lines are logged: the text of TALVO_LOG taken apart. Its form is told in log.h.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "utils/log/log.h"

namespace talvo_sdk::logging {

class Filter {
 public:
  explicit Filter(std::string_view directives);

  // The lowest level that passes. Off for a target that no directive is about.
  Level least(std::string_view target) const;

 private:
  struct Directive {
    std::string prefix;  // of targets
    Level least;
  };
  std::vector<Directive> directives_;
};

}  // namespace talvo_sdk::logging
