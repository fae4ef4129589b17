// What the code under test tells the actor:
//
//   const auto queue = std::make_shared<messaging::Queue>();
//   UserService service(..., messaging::Sender(queue), ...);
//   ...
//   const auto login = support::next_message<Messages::Activate>(*queue);
//   ASSERT_TRUE(login);  // none when nothing comes for half a minute, or another message
//   EXPECT_TRUE(login->data.success);
#pragma once

#include <optional>
#include <stop_token>
#include <thread>
#include <utility>
#include <variant>

#include <gtest/gtest.h>

#include "messaging/queue.h"
#include "support/event.h"
#include "utils/json/json.h"

namespace support {

template <typename Content>
std::optional<Content> next_message(talvo_sdk::messaging::Queue& queue) {
  std::stop_source too_late;
  Event came;
  std::jthread watch([&] {
    if (!came.wait()) too_late.request_stop();
  });
  auto message = queue.next(too_late.get_token());
  came.set();
  if (!message) return std::nullopt;
  if (auto* content = std::get_if<Content>(&message->content)) return std::move(*content);
  ADD_FAILURE() << "another message came: " << talvo_sdk::json::debug(*message);
  return std::nullopt;
}

}  // namespace support
