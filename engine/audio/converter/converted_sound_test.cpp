// Calls as an agent has them: words, pauses, and a machine that stalls. The test is worker and audio thread
// in one.
#include "audio/converter/converted_sound.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

namespace talvo {
namespace {

constexpr std::size_t kRate = 16000;
constexpr std::size_t kFrame = kRate / 100;

// Words of 700 ms and pauses of 300 ms, in which there is a noise as loud as it says beside the words.
std::vector<float> Talk(std::size_t seconds, float noise) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> loudness(0.2F, 0.6F);
  std::vector<float> talk(seconds * kRate);
  for (std::size_t i = 0; i < talk.size(); ++i)
    talk[i] =
        loudness(random) * (random() % 2 == 0 ? 1.0F : -1.0F) * (i % kRate < kRate * 7 / 10 ? 1 : noise);
  return talk;
}

bool IsSpoken(float sample) {
  return std::abs(sample) >= 0.2F;
}

struct Call {
  std::size_t block;  // so many times ten milliseconds are converted at once
  std::size_t burst;  // frames that the host has at once
  float noise;
  float click = 0;        // in the first word; a model may give anything
  std::size_t frame = 1;  // as long as so many times ten milliseconds
};

class ConvertedCall {
 public:
  explicit ConvertedCall(const Call& call, std::size_t seconds = 10)
      : call_(call), talk_(Talk(seconds, call.noise)) {
    if (call.click != 0) talk_[kRate / 10] = call.click;
    sound_.Restart(500, kRate);
  }

  // The worker converts only between the host's bursts, and not at all during a stall.
  void Run(std::size_t ms, bool stalled = false) {
    for (end_ += ms * kRate / 1000; said_ < end_;) {
      for (std::size_t i = 0; i < call_.burst; ++i) ProcessFrame();
      while (!stalled && said_ - converted_ >= call_.block * kFrame) ConvertBlock();
    }
  }

  // Of the last sample that was heard of a word. All words until there were heard, or it fails.
  std::size_t DelayMs() const {
    std::size_t time = 0;
    for (const float sample : heard_) {
      if (!IsSpoken(sample)) continue;
      while (!IsSpoken(talk_[time])) ++time;
      if (talk_[time++] != sample) {
        ADD_FAILURE() << "a word was cut after " << time * 1000 / kRate << " ms";
        break;
      }
    }
    return (said_ - time) * 1000 / kRate;
  }

  int gaps = 0;

 private:
  void ProcessFrame() {
    std::vector<float> frame(call_.frame * kFrame);
    said_ += frame.size();
    if (sound_.Pop(frame)) {
      heard_.insert(heard_.end(), frame.begin(), frame.end());
    } else {
      ++gaps;
    }
  }
  void ConvertBlock() {
    const auto start = talk_.begin() + static_cast<std::ptrdiff_t>(converted_);
    std::vector<float> block(start, start + static_cast<std::ptrdiff_t>(call_.block * kFrame));
    EXPECT_TRUE(sound_.Push(block));
    converted_ += block.size();
  }

  const Call call_;
  std::vector<float> talk_;
  ConvertedSound sound_;
  std::size_t end_ = 0, said_ = 0, converted_ = 0;
  std::vector<float> heard_;
};

TEST(ConvertedSound, CatchesUpInPausesAfterAStallAndCutsNoWord) {
  for (const Call& example :
       {Call{2, 1, 0}, {2, 1, 0.02F}, {5, 1, 0.02F}, {2, 5, 0.02F}, {1, 3, 0.05F}, {2, 1, 0.02F, 1e30F}}) {
    SCOPED_TRACE(testing::Message() << "blocks of " << example.block << " frames, bursts of " << example.burst
                                    << ", noise " << example.noise);
    ConvertedCall call(example);
    call.Run(300);
    call.Run(400, true);
    EXPECT_GE(call.DelayMs(), 400U);
    call.Run(100);
    call.gaps = 0;
    call.Run(4800);  // until a word
    EXPECT_LT(call.DelayMs(), 100U);
    EXPECT_EQ(call.gaps, 0);
  }
}

// The first stalls are heard. Then enough lies ready for the others, until they have stayed away for a while.
TEST(ConvertedSound, KeepsWhatRecurringStallsNeed) {
  for (const Call& example : {Call{2, 1, 0.02F}, {5, 1, 0.02F, 0, 3}}) {
    SCOPED_TRACE(testing::Message() << "blocks of " << example.block << ", frames of " << example.frame);
    ConvertedCall call(example, 300);
    const auto stall_each_four_seconds = [&](int times) {
      for (int i = 0; i < times; ++i) {
        call.Run(400);
        call.Run(90, true);
        call.Run(3510);
      }
    };
    stall_each_four_seconds(10);
    call.gaps = 0;
    stall_each_four_seconds(10);
    EXPECT_EQ(call.gaps, 0);
    call.Run(200'000);
    call.Run(400, true);
    call.Run(8200);  // until a word
    EXPECT_LT(call.DelayMs(), 200U);
  }
}

// A block that is late by a moment costs a whole frame when there is less.
TEST(ConvertedSound, KeepsOneOfTheHostsFrames) {
  for (const std::size_t block : {5, 10}) {
    ConvertedCall call({block, 1, 0.02F, 0, 3});
    call.Run(300);
    call.Run(400, true);
    call.Run(8000);
    call.gaps = 0;
    for (int i = 0; i < 10; ++i) {
      call.Run(30, true);
      call.Run(60);
    }
    EXPECT_EQ(call.gaps, 0) << "blocks of " << block;
  }
}

TEST(ConvertedSound, EndsAGapWithTheFirstSoundAfterIt) {
  ConvertedSound sound;
  sound.Restart(500, kRate);
  std::vector<float> frame(kFrame), short_frame(kFrame / 4), block(kFrame * 2);
  EXPECT_FALSE(sound.Pop(short_frame));
  EXPECT_TRUE(sound.Push(block));
  EXPECT_TRUE(sound.Pop(frame));
  EXPECT_TRUE(sound.Pop(short_frame));
}

}  // namespace
}  // namespace talvo
