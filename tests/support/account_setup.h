// What a client of the account services works with: a demo account on loopback and the way to the actor, beside
// all that delivery_setup.h brings. A test's fixture adds the client and shuts the runtime down before that goes:
//
//   struct Host : support::AccountSetup {
//     ~Host() { runtime.shut_down(); }
//     UserService service{runtime, delivery, environment, services(), {directory.path()}, system_info, sender};
//   };
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "loopback/demo_account.h"
#include "messaging/queue.h"
#include "support/delivery_setup.h"
#include "utils/json/json.h"
#include "utils/tasks/runtime.h"

namespace support {

struct AccountSetup : DeliverySetup {
  explicit AccountSetup(loopback::DemoAccount demo_account = loopback::DemoAccount())
      : account(std::move(demo_account)) {
    clock.set_wall(std::chrono::system_clock::now());  // the account's tokens are issued now
    account.serve(server);
  }

  // The debug texts of all messages that are there.
  std::vector<std::string> take_messages() {
    std::vector<std::string> texts;
    while (queue->free_slots() < talvo_sdk::messaging::Queue::kCapacity) {
      texts.push_back(talvo_sdk::json::debug(*queue->next({})));
    }
    return texts;
  }

  loopback::DemoAccount account;
  const std::shared_ptr<talvo_sdk::messaging::Queue> queue = std::make_shared<talvo_sdk::messaging::Queue>();
  talvo_sdk::tasks::Runtime runtime{{.clock = clock}};
};

}  // namespace support
