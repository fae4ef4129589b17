// The end of a forked child, as a death test has it:
//
//   EXPECT_EXIT(support::exit_child(0), testing::ExitedWithCode(0), "");
#pragma once

#include <cstdlib>

namespace support {

// In the usual way, with all exit handlers. LeakSanitizer would take what the parent's threads hold for lost.
[[noreturn]] inline void exit_child(int status) {
#ifdef __SANITIZE_ADDRESS__
  std::_Exit(status);
#else
  std::exit(status);
#endif
}

}  // namespace support
