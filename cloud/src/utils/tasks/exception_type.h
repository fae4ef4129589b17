// What the log is told of an exception that nobody has expected.
#pragma once

#include <string>

namespace talvo_sdk::tasks {

// The type of the exception that is being handled, such as "std::out_of_range". Not its text, which may quote
// what the code has choked on, and that may be a secret.
std::string current_exception_type() noexcept;

}  // namespace talvo_sdk::tasks
