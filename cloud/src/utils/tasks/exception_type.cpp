// Names of exceptions as people write them.
#include "utils/tasks/exception_type.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>
#include <new>
#include <typeinfo>

namespace talvo_sdk::tasks {

std::string current_exception_type() noexcept try {
  const std::type_info* type = abi::__cxa_current_exception_type();
  if (type == nullptr) return "unknown";
  const std::unique_ptr<char, decltype(&std::free)> readable(
      abi::__cxa_demangle(type->name(), nullptr, nullptr, nullptr), &std::free);
  return readable ? readable.get() : type->name();
} catch (const std::bad_alloc&) {
  return "out of memory";  // short enough to need none
}

}  // namespace talvo_sdk::tasks
