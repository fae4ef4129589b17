// See sparrowhawk_op.h.
#include "text/sparrowhawk_op.h"

#include <stdexcept>

#include "runtime/log.h"
#include "text/stderr_suppressor.h"

namespace talvo::nn {

// Loading a configuration sets the flag that turns normalize() from a plain copy into rewriting
// sentence by sentence, joined by single spaces. Both run the library under a suppressor, so what
// it prints to standard error is lost.
void SparrowhawkOp::loadConfig(const std::string& dir, const std::string& configName) {
  const std::string prefix = dir.empty() || dir.ends_with('/') ? dir : dir + '/';
  // The lambda ends the silence before the throw and the log line below.
  const bool loaded = [&] {
    const StderrSuppressor silence;
    return normalizer_.Setup(configName, prefix);
  }();
  if (!loaded) throw std::runtime_error("SparrowhawkOp: failed to load config from " + prefix + configName);
  ready_ = true;
  LogInfo("SparrowhawkOp: normalizer loaded from {}{}", prefix, configName);
}

std::string SparrowhawkOp::normalize(const std::string& text) const {
  if (text.empty() || !ready_) return text;
  const StderrSuppressor silence;
  std::string result;
  for (const std::string& sentence : normalizer_.SentenceSplitter(text)) {
    if (!result.empty()) result += ' ';
    std::string normalized;
    result += normalizer_.Normalize(sentence, &normalized) ? normalized : sentence;
  }
  return result;
}

}  // namespace talvo::nn
