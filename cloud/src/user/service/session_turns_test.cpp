// Logins and logouts that come at the same time.
#include "user/service/session_turns.h"

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <thread>

#include "support/event.h"

namespace talvo_sdk::user {
namespace {

using Turn = SessionTurns::Turn;

TEST(SessionTurns, ALogoutEndsEarlierLoginsAndGoesBeforeLaterOnes) {
  for (int round = 0; round < 100; ++round) {
    SessionTurns turns;
    std::optional<Turn> first(std::in_place, turns, SessionTurns::Login, std::stop_token());
    ASSERT_TRUE(*first);
    support::Event stopped;
    const std::stop_callback on_stop(first->stop_token(), [&] { stopped.set(); });

    std::string order;
    std::jthread logout([&] {
      const Turn turn(turns, SessionTurns::Logout, {});
      order += "logout ";
    });
    ASSERT_TRUE(stopped.wait());  // the logout stands in line
    std::jthread login([&] {
      const Turn turn(turns, SessionTurns::Login, {});
      order += turn ? "login" : "stopped";
    });
    first.reset();
    logout.join();
    login.join();
    ASSERT_EQ(order, "logout login");
  }
}

}  // namespace
}  // namespace talvo_sdk::user
