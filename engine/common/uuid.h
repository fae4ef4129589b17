// Names that nobody else has given.
#pragma once

#include <string>

namespace talvo {

// A random UUID of version 4, in 36 characters and lower case. Throws when the system gives no random
// numbers.
std::string uuid_v4();

}  // namespace talvo
