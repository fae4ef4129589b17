#include "pipeline/graph/bounded_queue.h"

#include <gmock/gmock.h>

#include <future>
#include <vector>

namespace talvo::pipeline {
namespace {

using testing::ElementsAre;

std::vector<int> TakeAll(BoundedQueue<int>& queue) {
  std::vector<int> items;
  while (const std::optional<int> item = queue.TryDequeue()) items.push_back(*item);
  return items;
}

TEST(BoundedQueueTest, DiscardsByItsPolicy) {
  struct Case {
    std::size_t capacity;
    DropPolicy policy;
    std::vector<int> given, kept, discarded;  // negative ones are precious
  };
  for (const Case& each : std::vector<Case>{
           {2, DropPolicy::DropOldest, {1, 2, 3, 4}, {3, 4}, {1, 2}},
           {3, DropPolicy::DropOldest, {-1, 2, 3, 4, 5}, {-1, 4, 5}, {2, 3}},
           {2, DropPolicy::DropOldest, {-1, -2, 3}, {-2, 3}, {-1}},
           {0, DropPolicy::DropOldest, {1, 2, 3}, {3}, {1, 2}},
           {2, DropPolicy::RejectNewest, {1, 2, 3, 4}, {1, 2}, {3, 4}},
           {0, DropPolicy::RejectNewest, {1}, {}, {1}},
       }) {
    std::vector<int> discarded;
    const auto on_drop = [&](int item, std::uint64_t count) {
      discarded.push_back(item);
      EXPECT_EQ(count, discarded.size());
    };
    BoundedQueue<int> queue(each.capacity, each.policy, on_drop, [](int item) { return item < 0; });
    for (const int item : each.given) {
      const bool added = queue.Enqueue(item);
      EXPECT_EQ(added, discarded.empty() || discarded.back() != item);
    }
    EXPECT_EQ(TakeAll(queue), each.kept);
    EXPECT_EQ(discarded, each.discarded);
  }
}

TEST(BoundedQueueTest, BlocksUntilThereIsRoomOrAStop) {
  BoundedQueue<int> queue(1, DropPolicy::Block);
  queue.Enqueue(1);
  auto second = std::async(std::launch::async, [&] { return queue.Enqueue(2); });
  EXPECT_EQ(queue.TryDequeue(), 1);
  EXPECT_TRUE(second.get());

  std::stop_source stop;
  auto third = std::async(std::launch::async, [&] { return queue.Enqueue(3, stop.get_token()); });
  stop.request_stop();
  EXPECT_FALSE(third.get());
  EXPECT_THAT(TakeAll(queue), ElementsAre(2));
}

}  // namespace
}  // namespace talvo::pipeline
