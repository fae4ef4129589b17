// What happens around a canceller, with one that does what the test wants.
#include "audio/echo/aec_integration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "support/event.h"
#include "support/thread_cost.h"

namespace talvo {
namespace {

using Samples = std::vector<float>;
using enum AecAlgorithm;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FloatNear;

// Subtracts the reference.
struct Subtractor final : IAecProcessor {
  // `valid` is a copy, so a canceller once built stays valid when the test changes its mind.
  // `fails` refers to the test's own flag and can be switched while the canceller runs.
  Subtractor(bool valid, const bool& fails) : valid(valid), fails(fails) {}
  bool IsValid() const override { return valid; }
  // Only the view is kept. That is enough because Process calls ProcessCapture right after this,
  // with the reference still in place.
  void AnalyzeRender(std::span<const float> samples) override { played = samples; }
  void ProcessCapture(std::span<float> samples) override {
    if (fails) throw std::runtime_error("out of order");
    std::ranges::transform(samples, played, samples.begin(), std::minus());
  }

  const bool valid;
  const bool& fails;
  std::span<const float> played;
};

class Integration : public testing::Test {
 protected:
  Integration() { aec_.SetSpeakerReferenceBuffer(reference_); }

  // What becomes of two captured samples of 10 after the speaker has played these.
  Samples Process(const Samples& played) {
    reference_->ring.Push(played);
    Samples out(2);
    aec_.Process(kUnchanged, out);
    return out;
  }

  const Samples kUnchanged{10, 10};
  // These come before aec_ because its factory and the cancellers refer to them; members are
  // destroyed in reverse order, so they outlive it.
  bool valid_ = true, fails_ = false;
  std::function<void()> while_building_ = [] {};
  std::vector<AecLevel> built_;
  const std::shared_ptr<SpeakerReferenceBuffer> reference_ = std::make_shared<SpeakerReferenceBuffer>();
  AecIntegration aec_{[this](AecAlgorithm, int, int, AecLevel level) {
    while_building_();
    built_.push_back(level);
    return std::make_unique<Subtractor>(valid_, fails_);
  }};
};

TEST_F(Integration, CancelsWithWhatWasPlayedInItsOrder) {
  EXPECT_EQ(Process({1, 2}), kUnchanged);
  aec_.SetAlgorithm(AEC3);
  EXPECT_EQ(Process({}), kUnchanged);  // what was played before the canceller came doesn't count
  // The 3 is left in the ring. The next call takes 3 and 4 and gives 7 and 6; the one after finds
  // only the 5, and silence fills the second place.
  EXPECT_THAT(Process({1, 2, 3}), ElementsAre(9, 8));
  EXPECT_THAT(Process({4}), ElementsAre(7, 6));
  EXPECT_THAT(Process({5}), ElementsAre(5, 10));
  // With these the ring holds 4803 samples, one more than the 2 wanted and the 4800 allowed.
  // ReadReference then skips 4801, and 6 and 7 remain.
  Samples long_ago(4801);
  long_ago.insert(long_ago.end(), {6, 7});
  EXPECT_THAT(Process(long_ago), ElementsAre(4, 3));
  aec_.SetEnabled(false);
  EXPECT_EQ(Process({1, 2}), kUnchanged);
  aec_.SetEnabled(true);
  aec_.Reset();
  EXPECT_EQ(aec_.GetAlgorithm(), None);
  EXPECT_EQ(Process({1, 2}), kUnchanged);
}

TEST_F(Integration, DoesNotAllocateAfterTheFirstBlock) {
  aec_.SetAlgorithm(AEC3);
  Process({1, 2});
  // The copy is made before the counting starts, since its own memory would count.
  Samples block = kUnchanged;
  const support::ThreadCost cost;
  reference_->ring.Push(kUnchanged);
  aec_.Process(block, block);
  EXPECT_EQ(cost.Allocations(), 0);
  EXPECT_THAT(block, Each(0));
}

TEST_F(Integration, BuildsACancellerOnlyForAChange) {
  // Without a canceller this only stores the level, and the first build uses it. The repeated
  // calls below return early and None needs no factory, so two builds remain.
  aec_.SetLevel(AecLevel::Balanced);
  EXPECT_TRUE(aec_.SetAlgorithm(AEC3));
  EXPECT_TRUE(aec_.SetAlgorithm(AEC3));
  aec_.SetLevel(AecLevel::Balanced);
  aec_.SetLevel(AecLevel::Aggressive);
  EXPECT_TRUE(aec_.SetAlgorithm(None));
  EXPECT_THAT(built_, ElementsAre(AecLevel::Balanced, AecLevel::Aggressive));
}

TEST_F(Integration, ACancellerThatCannotBeBuiltReplacesNone) {
  aec_.SetAlgorithm(AEC3);
  valid_ = false;
  // The new canceller reports that it is invalid, so the old one stays and goes on subtracting.
  aec_.SetLevel(AecLevel::Balanced);
  EXPECT_THAT(Process({1, 2}), ElementsAre(9, 8));
  // SetAlgorithm returns true at once for the algorithm that is already set, so it must be None
  // before a failed build can show.
  aec_.SetAlgorithm(None);
  EXPECT_FALSE(aec_.SetAlgorithm(AEC3));
  EXPECT_EQ(aec_.GetAlgorithm(), None);
  EXPECT_EQ(Process({1, 2}), kUnchanged);
}

TEST_F(Integration, GivesUpAfterTwoHundredErrorsInARow) {
  std::vector<std::string> failures;
  aec_.SetHardFailureCallback([&](const std::string& error) {
    failures.push_back(error);
    aec_.SetSpeakerReferenceBuffer(reference_);  // would hang under the lock
  });
  const auto run = [&](bool fails, int blocks) {
    fails_ = fails;
    for (int i = 0; i < blocks; ++i) Process({1, 2});
  };
  aec_.SetAlgorithm(AEC3);
  run(true, 199);
  // One good block sets the count back to 0. The next 199 errors therefore stay below the limit,
  // and the single one after them is the 200th.
  run(false, 1);
  run(true, 199);
  EXPECT_EQ(aec_.GetAlgorithm(), AEC3);
  run(true, 1);
  EXPECT_EQ(aec_.GetAlgorithm(), None);
  // The canceller is gone, so these blocks pass without an error and the callback isn't called
  // again.
  run(true, 300);
  EXPECT_THAT(failures, ElementsAre("out of order"));

  aec_.SetAlgorithm(AEC3);
  // Setting the algorithm again has cleared the count, so it takes the full 200 errors once more.
  run(true, 200);
  EXPECT_EQ(failures.size(), 2);
}

TEST_F(Integration, TheSoundGoesOnWhileACancellerIsBuilt) {
  aec_.SetAlgorithm(AEC3);
  support::Event processed;
  // It is declared after the event, so it is joined before the event is destroyed.
  std::jthread microphone;
  // This is set after the first build, so only the one in SetLevel runs it. If SetLevel held the
  // lock while building, Process would wait for it and the event would not come. The 9 and 8 are
  // the old canceller's work.
  while_building_ = [&] {
    microphone = std::jthread([&] {
      EXPECT_THAT(Process({1, 2}), ElementsAre(9, 8));
      processed.set();
    });
    EXPECT_TRUE(processed.wait());
  };
  aec_.SetLevel(AecLevel::Balanced);
}

TEST(SpeakerReference, ComesAtTheCancellersRateAndCountsWhatFindsNoRoom) {
  const auto reference = std::make_shared<SpeakerReferenceBuffer>();
  SpeakerRefObserver observer(reference);
  const Samples block(441, 0.5F);
  observer.OnAudioBuffer(block, 44100);
  const support::ThreadCost cost;
  // With the first block these make 140 of 10 ms, each 441 samples that become 480. The ring takes
  // 136 and the other 4 are counted as dropped.
  for (int i = 1; i < 140; ++i) observer.OnAudioBuffer(block, 44100);
  EXPECT_EQ(cost.Allocations(), 0);
  EXPECT_EQ(reference->ring.Size(), 136 * 480);
  EXPECT_EQ(reference->dropped, 4 * 480);

  Samples played(135 * 480);
  // Skipping one block and reading 135 empties the ring, so the last check sees the new block
  // alone. That one comes at the ring's own rate and keeps its 441 samples.
  reference->ring.Skip(480);
  reference->ring.Pop(played);
  EXPECT_THAT(std::span(played).last(1000), Each(FloatNear(0.5F, 0.01F)));
  observer.OnAudioBuffer(block, 48000);
  EXPECT_EQ(reference->ring.Size(), block.size());
}

}  // namespace
}  // namespace talvo
