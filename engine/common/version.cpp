// Reading a version's text.
#include "common/version.h"

#include <algorithm>
#include <exception>
#include <vector>

#include "common/strings.h"

namespace talvo {

Version::Version(const std::string& text) : text(text) {
  std::int32_t* const numbers[] = {&major, &minor, &patch, &build};
  const std::vector<std::string> pieces = Split(text, '.');
  try {
    for (std::size_t i = 0; i < std::min(pieces.size(), std::size(numbers)); ++i) {
      *numbers[i] = std::stoi(pieces[i]);
    }
  } catch (const std::exception&) {  // not a number, or too large
  }
}

}  // namespace talvo
