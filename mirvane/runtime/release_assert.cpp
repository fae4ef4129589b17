// See release_assert.h.
#include "runtime/release_assert.h"

#include <stdexcept>
#include <string>

// Builds the message only once the condition has failed, and leaves out a null text, which
// std::string couldn't append.
void release_assert_impl(bool condition, const char* expression, const char* function) {
  if (condition) return;
  std::string text = "Assertion '";
  if (expression) text += expression;
  text += "' failed in ";
  if (function) text += function;
  throw std::logic_error(text);
}
