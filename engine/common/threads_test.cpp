// Named threads and unique names.
#include "common/threads.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "common/uuid.h"

namespace talvo {
namespace {

using testing::MatchesRegex;

// Asks the running system what the wrappers have set, from inside the new thread for its name and
// number and from the test's own thread for the priorities. The block's end joins the thread, so
// what it wrote can be read without a lock.
TEST(Thread, HasItsNameAndIsJoined) {
  std::optional<std::string> name;
  // Begins as the process's number, so the check below fails if the function never ran.
  std::int64_t id = getpid();
  {
    const Thread thread("a name of 20 bytes..", [&] {
      name = GetCurrentThreadName();
      id = GetCurrectThreadId();
    });
  }
  EXPECT_NE(id, getpid());
  EXPECT_EQ(GetCurrectThreadId(), getpid()) << "the first thread has the process's number";
  EXPECT_EQ(name, "a name of 20 by");
  const Thread without_work("", nullptr);
}

TEST(Threads, HavePriorities) {
  const std::thread::id self = std::this_thread::get_id();
  EXPECT_EQ(getThreadPriority(self), 0);
  EXPECT_TRUE(setThreadPriority(self, 0));
  EXPECT_FALSE(setThreadPriority(self, 99)) << "not under the usual policy";
  // Writes back the value just read, which leaves the process as it was.
  EXPECT_TRUE(setProcessPriority(0, getProcessPriority(0)));
}

TEST(Uuid, IsRandomOfVersion4) {
  const std::string hex = "[0-9a-f]", four = hex + hex + hex + hex;
  EXPECT_THAT(uuid_v4(), MatchesRegex(four + four + "-" + four + "-4" + hex + hex + hex + "-[89ab]" + hex +
                                      hex + hex + "-" + four + four + four));
  EXPECT_NE(uuid_v4(), uuid_v4());
}

}  // namespace
}  // namespace talvo
