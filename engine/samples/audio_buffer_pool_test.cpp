// Buffers of a pool: how many, in what state, whose, and for how long.
#include "samples/audio_buffer_pool.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace talvo::pipeline {
namespace {

std::vector<BufferHandle> AcquireAll(AudioBufferPool& pool) {
  std::vector<BufferHandle> handles;
  while (BufferHandle handle = pool.Acquire()) handles.push_back(std::move(handle));
  return handles;
}

TEST(AudioBufferPool, HoldsAPowerOfTwo) {
  for (const auto& [count, capacity] :
       std::vector<std::pair<int, int>>{{0, 1}, {1, 1}, {10, 16}, {256, 256}}) {
    const auto pool = AudioBufferPool::Create(count, 1);
    EXPECT_EQ(AcquireAll(*pool).size(), capacity);
    EXPECT_EQ(AcquireAll(*pool).size(), capacity) << "some were not given back";
  }
}

TEST(AudioBufferPool, CleansABufferForItsNextUse) {
  const auto pool = AudioBufferPool::Create(2, 4096);
  BufferHandle buffer = pool->Acquire();
  const AudioBuffer* const used = &*buffer;
  const float* const storage = buffer->samples_.data();
  buffer->samples_.assign(4096, 1.0F);
  buffer->samples_.resize(3);
  buffer->channels_ = 2;
  buffer->sample_rate_ = 16000;
  buffer = {};
  buffer = pool->Acquire();
  EXPECT_EQ(&*buffer, used) << "a warm buffer is the best one";
  EXPECT_EQ(buffer->samples_.data(), storage) << "it was reallocated";
  EXPECT_THAT(buffer->samples_, testing::ElementsAre(0, 0, 0));
  EXPECT_EQ(buffer->channels_, 0);
  EXPECT_EQ(buffer->sample_rate_, 0);
}

// Or the longest speeches of a call would stay in memory to its end.
TEST(AudioBufferPool, KeepsNoMoreMemoryThanItWasMadeFor) {
  const auto pool = AudioBufferPool::Create(1, 4096);
  pool->Acquire()->samples_ = std::vector<float>(400'000);
  EXPECT_LE(pool->Acquire()->samples_.capacity(), 4096);
}

TEST(AudioBufferPool, TakesABufferBackFromItsLastHandle) {
  auto pool = AudioBufferPool::Create(1, 1);
  BufferHandle first = pool->Acquire();
  BufferHandle second = first;
  first = {};
  EXPECT_FALSE(pool->Acquire());
  second = pool->Acquire();
  EXPECT_FALSE(second);
  second = pool->Acquire();
  EXPECT_TRUE(second);
  pool.reset();
  second->samples_.assign(100, 1.0F);
}

TEST(AudioBufferPool, GivesABufferToOneThreadAtATime) {
  const auto pool = AudioBufferPool::Create(4, 1);
  std::vector<std::thread> threads;
  for (std::uint32_t id = 1; id <= 6; ++id) {
    threads.emplace_back([&pool, id] {
      for (int i = 0; i < 20'000; ++i) {
        BufferHandle buffer = pool->Acquire();
        if (!buffer) continue;
        ASSERT_EQ(buffer->channels_, 0);
        buffer->channels_ = id;
        const BufferHandle copy = buffer;
        buffer = {};
        ASSERT_EQ(copy->channels_, id);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(AcquireAll(*pool).size(), 4);
}

}  // namespace
}  // namespace talvo::pipeline
