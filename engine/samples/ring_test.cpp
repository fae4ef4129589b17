// Full, empty and wrapped rings, and one between two threads.
#include "samples/ring.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>
#include <thread>

namespace talvo {
namespace {

using ::testing::ElementsAre;

TEST(SPSCRingBuffer, MovesAllSamplesOrNone) {
  SPSCRingBuffer<int> ring(5);
  EXPECT_EQ(ring.Free(), 8U);
  EXPECT_TRUE(ring.Push(std::vector{1, 2, 3, 4, 5, 6}));
  // Two places are free. None of the three samples may go in, or the Pop below would find them
  // twice.
  EXPECT_FALSE(ring.Push(std::vector{7, 8, 9}));
  std::vector<int> out(7);
  EXPECT_FALSE(ring.Pop(out));
  EXPECT_TRUE(ring.Skip(4));
  EXPECT_FALSE(ring.Skip(3));
  EXPECT_TRUE(ring.Push(std::vector{7, 8, 9, 10, 11}));  // goes on at the beginning of the storage
  // Two samples were left at places 4 and 5. Of the five new ones, two fill places 6 and 7 and
  // three go to 0 to 2.
  EXPECT_TRUE(ring.Pop(out));
  EXPECT_THAT(out, ElementsAre(5, 6, 7, 8, 9, 10, 11));
  EXPECT_EQ(ring.Size(), 0U);

  // Rounding up makes one place even of zero, so it takes two samples to be refused.
  ring.Reallocate(0);
  EXPECT_FALSE(ring.Push(std::vector{1, 2}));
}

TEST(SPSCRingBuffer, KeepsTheOrderBetweenTwoThreads) {
  constexpr int kCount = 300'000;
  // The ring holds 128, which neither 7 nor 5 divides, so the blocks cross the end of the storage
  // at changing places.
  SPSCRingBuffer<int> ring(100);
  std::thread writer([&] {
    std::vector<int> block(7);
    // The last block goes past kCount, to 300006 samples. The reader leaves six of them, which fit
    // into the ring, so the writer can finish.
    for (int next = 0; next < kCount; next += 7) {
      std::iota(block.begin(), block.end(), next);
      while (!ring.Push(block)) std::this_thread::yield();
    }
  });
  std::vector<int> block(5);
  int wrong = 0;
  for (int next = 0; next + 5 <= kCount; next += 5) {
    while (!ring.Pop(block)) std::this_thread::yield();
    if (block.front() != next || block.back() != next + 4) ++wrong;
  }
  writer.join();
  EXPECT_EQ(wrong, 0);
}

TEST(CircularBuffer, HoldsExactlyItsCapacity) {
  CircularBuffer<int> buffer(5);
  EXPECT_TRUE(buffer.Write(std::vector{1, 2, 3}));
  EXPECT_FALSE(buffer.Write(std::vector{4, 5, 6}));
  std::vector<int> out(2);
  EXPECT_TRUE(buffer.Read(out));
  // One sample is left, at place 2. The four new ones fill places 3 and 4, then 0 and 1, to the
  // full capacity of five.
  EXPECT_TRUE(buffer.Write(std::vector{4, 5, 6, 7}));
  out.resize(6);
  EXPECT_FALSE(buffer.Read(out));
  out.resize(5);
  EXPECT_TRUE(buffer.Read(out));
  EXPECT_THAT(out, ElementsAre(3, 4, 5, 6, 7));
  EXPECT_FALSE(CircularBuffer<int>().Write(std::vector{1}));
}

}  // namespace
}  // namespace talvo
