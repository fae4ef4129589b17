/*
 * Checks the promises about timing and lifetime that are hard to see from outside: a newer end
 * replaces an older one and gets a full delay, a cancel for another call changes nothing, and the
 * callback may destroy its orchestrator. The callbacks run on the timer thread, and the tests wait
 * for what they report.
 */
#include "pipeline/controller/eoc_end_orchestrator.h"

#include <gmock/gmock.h>

#include "support/event.h"
#include "support/received.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(EocEndOrchestratorTest, ConfirmsOnlyTheLastEndThatStands) {
  // The steps are taken inside a callback, where no end can fall due in between.
  support::Received<std::string> confirmed;
  std::chrono::steady_clock::time_point proposed;
  EocEndOrchestrator orchestrator(
      [&](const QSIEocEvent& event) {
        if (event.call_id == "first") {
          orchestrator.OnCandidate({"replaced"});
          // Taken before the proposal, so the 20 ms measured from here can't come out too short.
          proposed = std::chrono::steady_clock::now();
          orchestrator.OnCandidate({"kept", EocKind::Transfer});
          orchestrator.CancelPending("replaced", "call_ended");
        } else {
          EXPECT_EQ(event.kind, EocKind::Transfer);
          EXPECT_GE(std::chrono::steady_clock::now() - proposed, 20ms);
        }
        confirmed.Add(event.call_id);
      },
      20ms);
  orchestrator.OnCandidate({"first"});
  EXPECT_THAT(confirmed.Await(2), ElementsAre("first", "kept"));
}

TEST(EocEndOrchestratorTest, MayBeDestroyedInItsCallback) {
  support::Event thread_ended;
  std::unique_ptr<EocEndOrchestrator> orchestrator;
  support::Event proposed;
  // The deleter runs even for a null pointer, once the last copy of the callback is gone. That
  // happens when the state is destroyed, after the thread has given up its share.
  auto callback = [&, last = std::shared_ptr<void>(nullptr, [&](void*) { thread_ended.set(); })](auto&) {
    // With a delay of 0 ms the callback could otherwise destroy the orchestrator while
    // OnCandidate() is still running in it.
    proposed.wait();
    orchestrator.reset();
  };
  orchestrator = std::make_unique<EocEndOrchestrator>(std::move(callback), 0ms);
  orchestrator->OnCandidate({"A"});
  proposed.set();
  EXPECT_TRUE(thread_ended.wait());
}

}  // namespace
}  // namespace talvo
