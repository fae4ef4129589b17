// What the actor tells the log, above all about failures:
//
//   return logged("Failed to get the access token", user.get_access_token(stop), stop).value_or("");
#pragma once

#include <stop_token>
#include <string_view>
#include <type_traits>

#include "utils/log/log.h"
#include "utils/tasks/exception_type.h"

namespace talvo_sdk::sdk {

inline const logging::Logger log("talvo_sdk::sdk", "SdkImpl");
inline const logging::Logger untagged_log("talvo_sdk::sdk");

// Passes the result on. Of a failure it writes "WHAT: the error's text", but not when the stop was the cause.
template <typename Result>
Result logged(std::string_view what, Result result, const std::stop_token& stop) {
  if (!result && !stop.stop_requested()) log.error("{}: {}", what, result.error().text());
  return result;
}

// Runs the function. An exception ends here: it is logged, and the result is an empty one.
template <typename Function>
std::invoke_result_t<Function> guarded(const Function& function) noexcept {
  try {
    return function();
  } catch (...) {
    log.error("Unexpected exception: {}", tasks::current_exception_type());
  }
  return std::invoke_result_t<Function>();
}

}  // namespace talvo_sdk::sdk
