// The way to the actor: one queue of messages, read by the actor's loop alone.
//
// It has room for 1,024 messages. When it is full, the engine half waits. The cloud half never does, because
// the loop may be waiting for the very call that posts: its messages always enter, beyond the room if need
// be.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

#include "messaging/messages.h"

namespace talvo_sdk::messaging {

class Queue {
 public:
  static constexpr std::size_t kCapacity = 1024;

  // ---- For the cloud half, mostly through a Sender

  // Never waits. False when the queue is closed; the message is lost then.
  bool post(Messages message);

  // Waits until the loop has dealt with all messages that are here now. Never on the loop's own thread.
  void wait_until_handled(const std::stop_token& stop);

  // ---- For the engine half, whose calls may take a moment

  // Takes the message only if there is room and the queue is open.
  bool try_post(Messages& message);
  // Waits for room. False when the queue is or becomes closed; the message is lost then.
  bool post_when_free(Messages message);
  std::size_t free_slots() const;
  bool is_closed() const;

  // ---- For the loop

  // Puts a Shutdown behind all messages, also those that are still to come. Needs no memory.
  void end();
  // Waits for the next message. None once `stop` has fired, even if messages are left.
  std::optional<Messages> next(const std::stop_token& stop);
  // Drops all messages, ends every wait and refuses what comes later. The loop calls it when it ends.
  void close();

 private:
  bool has_room() const { return messages_.size() < kCapacity; }
  void add(Messages message);

  mutable std::mutex mutex_;
  std::condition_variable_any added_;
  std::condition_variable freed_;
  std::condition_variable_any handled_;
  std::deque<Messages> messages_;
  std::uint64_t added_count_ = 0;
  std::uint64_t handled_count_ = 0;
  bool ending_ = false;
  bool closed_ = false;
};

// What the parts of the cloud half are given to report with. May be copied, and outlive the actor.
class Sender {
 public:
  explicit Sender(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

  // False once the loop has ended: the event channel is closed, and nobody will hear of this.
  bool post(Messages message) const { return queue_->post(std::move(message)); }

 private:
  std::shared_ptr<Queue> queue_;
};

}  // namespace talvo_sdk::messaging
