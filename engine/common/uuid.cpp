// Random digits, but for the two that tell the version and the variant.
#include "common/uuid.h"

#include <random>
#include <string_view>

namespace talvo {

std::string uuid_v4() {
  std::random_device random("default");
  std::string text = "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx";
  for (char& digit : text) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    if (digit == 'x') digit = kDigits[random() % 16];
    if (digit == 'y') digit = kDigits[8 + random() % 4];
  }
  return text;
}

}  // namespace talvo
