// Where exceptions end: every operation of a model interface runs inside AtBoundary(), which turns what was
// thrown into an error code and a line in the log.
//
//   Result<void> VoiceConverter::ProcessSamples(std::vector<float>& samples) {
//     return AtBoundary("ProcessSamples", [&]() -> Result<void> { ... });
//   }
//
// An operation that runs for every block of sound has a limiter, so that one which always fails doesn't fill
// the log.
#pragma once

#include <exception>
#include <string_view>
#include <type_traits>

#include "mirvane/mirvane.h"
#include "rate_limiter/rate_limiter.h"
#include "runtime/log.h"

namespace talvo::nn {

// Whether the log lines of unexpected failures end with the name of the code, as loading writes them.
enum class CodeInLog { kNo, kYes };

template <typename Operation>
std::invoke_result_t<Operation> AtBoundary(std::string_view name, Operation&& operation,
                                           CodeInLog code_in_log = CodeInLog::kNo,
                                           platform::RateLimiter* limiter = nullptr) {
  const std::string_view code = code_in_log == CodeInLog::kYes ? " [INTERNAL_ERROR]" : "";
  const auto may_log = [&] {
    const int skipped = limiter ? limiter->Check() : 0;
    if (skipped > 0) LogError("{} failed {} times more", name, skipped);
    return skipped >= 0;
  };
  try {
    return operation();
  } catch (const Exception& error) {
    if (may_log()) LogError("{} failed: {}", name, error.what());
    return error.code();
  } catch (const std::exception& error) {
    if (may_log()) LogError("{} failed (unexpected): {}{}", name, error.what(), code);
  } catch (...) {
    if (may_log()) LogError("{} failed (unknown error){}", name, code);
  }
  return ErrorCode::INTERNAL_ERROR;
}

}  // namespace talvo::nn
