// While it lives, the process is a user without privileges: what the test has made so far is somebody else's.
// Only root can do that.
//
//   if (!support::AnotherUser::possible()) GTEST_SKIP();
//   const support::AnotherUser other;
#pragma once

#include <unistd.h>

#include <cstdlib>

namespace support {

class AnotherUser {
 public:
  static constexpr uid_t kId = 65534;

  static bool possible() { return geteuid() == 0; }

  AnotherUser() {
    if (seteuid(kId) != 0) std::abort();
  }
  ~AnotherUser() {
    if (seteuid(0) != 0) std::abort();
  }
  AnotherUser(const AnotherUser&) = delete;
  AnotherUser& operator=(const AnotherUser&) = delete;
};

}  // namespace support
