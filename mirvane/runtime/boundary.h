// Where exceptions end: every operation of a model interface runs inside AtBoundary(), which turns what was
// thrown into an error code and a line in the log.
//
//   Result<void> VoiceConverter::ProcessSamples(std::vector<float>& samples) {
//     return AtBoundary("ProcessSamples", [&]() -> Result<void> { ... });
//   }
#pragma once

#include <exception>
#include <string_view>
#include <type_traits>

#include "mirvane/mirvane.h"
#include "runtime/log.h"

namespace talvo::nn {

// Whether the log lines of unexpected failures end with the name of the code, as loading writes them.
enum class CodeInLog { kNo, kYes };

template <typename Operation>
std::invoke_result_t<Operation> AtBoundary(std::string_view name, Operation&& operation,
                                           CodeInLog code_in_log = CodeInLog::kNo) {
  const std::string_view code = code_in_log == CodeInLog::kYes ? " [INTERNAL_ERROR]" : "";
  try {
    return operation();
  } catch (const Exception& error) {
    LogError("{} failed: {}", name, error.what());
    return error.code();
  } catch (const std::exception& error) {
    LogError("{} failed (unexpected): {}{}", name, error.what(), code);
  } catch (...) {
    LogError("{} failed (unknown error){}", name, code);
  }
  return ErrorCode::INTERNAL_ERROR;
}

}  // namespace talvo::nn
