// Memory runs out in the middle of a call, at every point in turn: the call comes back, and with memory there
// again the SDK goes on.
#include <gtest/gtest.h>

#include <exception>
#include <functional>
#include <memory>

#include "host.h"
#include "support/memory_shortage.h"

namespace talvo {
namespace {

using support::MemoryShortage;

// What the shortage has left under way may still end a wait too early or finish a login late: the host tries again.
ActivationEventData LogInAfresh(ITalvoAppSdk& sdk) {
  ActivationEventData login;
  for (int tries = 0; !login.result.success && tries < 5; ++tries) {
    sdk.DeactivateUser();
    login = sdk.ActivateUser("G1", "agent.one", false);
  }
  return login;
}

class OutOfMemoryTest : public testing::TestWithParam<long> {};

TEST_P(OutOfMemoryTest, SpoilsNothingButTheCall) {
  Host host;
  host.params.storage_dir += '/';  // as hosts may write it
  std::shared_ptr<ITalvoAppSdk> sdk;
  const std::function<void()> calls[] = {
      [&] { sdk = host.CreateSdk(); },  // also ends the last one
      [&] { sdk->DeactivateUser(), sdk->ActivateUser("G1", "agent.one", false); },
      [&] { sdk->SubmitFeedback(true, "fine"); },
  };
  for (const auto& call : calls) {
    bool felt = true;
    for (long left = 0; felt; left += 1 + left / 5) {
      {
        const MemoryShortage shortage(left, GetParam());
        try {
          call();
        } catch (const std::exception&) {  // from the factory alone
          EXPECT_EQ(&call, calls);
        }
        felt = shortage.felt();
      }
      if (!sdk) continue;
      const ActivationEventData login = LogInAfresh(*sdk);
      ASSERT_TRUE(login.result.success) << left << ": " << login.result.message;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, OutOfMemoryTest, testing::Values(1, MemoryShortage::kLasting),
                         [](const auto& failures) { return failures.param == 1 ? "ForOnce" : "Lasting"; });

}  // namespace
}  // namespace talvo
