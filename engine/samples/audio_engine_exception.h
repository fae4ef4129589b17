// What the audio code throws when it refuses an operation.
#pragma once

#include <stdexcept>
#include <string>
#include <system_error>

namespace talvo {

class AudioEngineException : public std::system_error {
 public:
  explicit AudioEngineException(const std::string& message, int code = 0)
      : std::system_error(code, std::generic_category()), message_(message) {}

  // The message alone. The base class would add the code's text, which for 0 is "Success".
  const char* what() const noexcept override { return message_.what(); }

 private:
  std::runtime_error message_;  // unlike a string, it can be copied without throwing
};

}  // namespace talvo
