// Order, room, who waits, and the end of the queue.
#include "messaging/queue.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "support/event.h"
#include "support/next_message.h"
#include "utils/json/json.h"

namespace talvo_sdk::messaging {
namespace {

Messages numbered(int number) {
  return Messages::QSIDrainEvent{std::to_string(number)};
}

std::string call_id(const std::optional<Messages>& message) {
  return message ? std::get<Messages::QSIDrainEvent>(message->content).call_id : "none";
}

void fill(Queue& queue) {
  for (Messages message = numbered(0); queue.try_post(message); message = numbered(0)) {
  }
}

TEST(Queue, LetsOnlyTheEngineHalfWait) {
  const auto queue = std::make_shared<Queue>();
  fill(*queue);
  EXPECT_EQ(queue->free_slots(), 0);
  ASSERT_TRUE(Sender(queue).post(numbered(1)));
  EXPECT_EQ(queue->free_slots(), 0);

  support::Event started, posted;
  std::atomic<bool> entered = false;
  std::jthread engine([&] {
    started.set();
    entered = queue->post_when_free(numbered(2));
    posted.set();
  });
  ASSERT_TRUE(started.wait());
  // As long as the cloud half keeps the queue full, the engine half finds no room.
  for (int i = 0; i < 10'000; ++i) {
    ASSERT_TRUE(queue->next({}));
    ASSERT_TRUE(queue->post(numbered(3)));
  }
  EXPECT_FALSE(entered);
  ASSERT_TRUE(queue->next({}));
  ASSERT_TRUE(queue->next({}));
  ASSERT_TRUE(posted.wait());
  for (std::size_t left = Queue::kCapacity; left > 1; --left) EXPECT_EQ(call_id(queue->next({})), "3");
  EXPECT_EQ(call_id(queue->next({})), "2");
  EXPECT_EQ(queue->free_slots(), Queue::kCapacity);
}

TEST(Queue, EndsEveryWait) {
  Queue queue;
  fill(queue);
  support::Event refused;
  std::jthread engine([&] {
    if (!queue.post_when_free(numbered(1))) refused.set();
  });

  queue.close();
  EXPECT_TRUE(refused.wait());
  EXPECT_TRUE(queue.is_closed());
  EXPECT_FALSE(queue.post(numbered(2)));
}

TEST(Queue, WakesTheLoop) {
  const auto queue = std::make_shared<Queue>();
  const std::jthread service([sender = Sender(queue)] { sender.post(Messages::Feedback{true}); });
  const auto feedback = support::next_message<Messages::Feedback>(*queue);
  ASSERT_TRUE(feedback);
  EXPECT_TRUE(feedback->data.success);
}

TEST(Queue, StopsTheLoopAtOnce) {
  Queue queue;
  std::stop_source stop;
  support::Event ended;
  std::jthread loop([&] {
    if (!queue.next(stop.get_token())) ended.set();
  });
  stop.request_stop();
  EXPECT_TRUE(ended.wait());
  queue.post(numbered(1));
  EXPECT_EQ(call_id(queue.next(stop.get_token())), "none") << "messages are left behind";
}

TEST(Messages, ShowNoWordOfACallInTheLog) {
  EXPECT_EQ(json::debug(Messages(Messages::TranscriptPublish{"john"})),
            "TranscriptPublish { json: <4 bytes> }");
  EXPECT_EQ(json::debug(Messages(Messages::PortalAuthUpdate{{{"g", "a", "SECRET"}}})),
            "PortalAuthUpdate { auth: Some(PortalAuth { group_id: \"g\", agent_id: \"a\", token: "
            "\"***REDACTED***\" }) }");
  EXPECT_EQ(json::debug(Messages(Messages::ShouldDeactivate{user::UserError::ServerDown})),
            "ShouldDeactivate { error: \"Server Down\" }");
  EXPECT_EQ(json::debug(Messages(Messages::Shutdown())), "Shutdown");
}

}  // namespace
}  // namespace talvo_sdk::messaging
