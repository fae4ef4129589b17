// Writes spoken texts as people write them: "twenty one" becomes "21". The rules come from files that the
// Sparrowhawk library reads.
#pragma once

#include <string>

#include "sparrowhawk/normalizer.h"

namespace talvo::nn {

class SparrowhawkOp {
 public:
  // Throws std::runtime_error when the files can't be used.
  void loadConfig(const std::string& dir, const std::string& configName);
  bool ready() const { return ready_; }

  // Sentence by sentence; one that the library refuses stays as it is, and so does everything before a
  // configuration is loaded.
  std::string normalize(const std::string& text) const;

 private:
  sparrowhawk::Normalizer normalizer_;
  bool ready_ = false;
};

}  // namespace talvo::nn
