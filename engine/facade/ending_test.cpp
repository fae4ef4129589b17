// What a forked child makes of the parent's ends. Those that callbacks bring about are tested with the SDK
// itself.
#include "facade/ending.h"

#include <gtest/gtest.h>

#include "support/event.h"
#include "support/forked_child.h"

namespace talvo {
namespace {

TEST(Ends, OfAParentAreNotAwaitedInAForkedChild) {
  support::Event go_on;
  {
    const CallbackScope in_callback;
    EndOutsideCallbacks([&] { go_on.wait(); });
  }
  const auto child = [] {
    AwaitEnds();
    support::exit_child(0);
  };
  EXPECT_EXIT(child(), testing::ExitedWithCode(0), "");
  go_on.set();
  AwaitEnds();
}

}  // namespace
}  // namespace talvo
