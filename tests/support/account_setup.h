// What a client of the account services works with: a demo account on loopback, a clock that stands still and
// the way to the actor. A test's fixture adds the client and shuts the runtime down before that goes:
//
//   struct Host : support::AccountSetup {
//     ~Host() { runtime.shut_down(); }
//     UserService service{runtime, environment, services(), system_info, messaging::Sender(queue)};
//   };
#pragma once

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "loopback/demo_account.h"
#include "messaging/queue.h"
#include "support/manual_clock.h"
#include "utils/json/json.h"
#include "utils/services/services.h"
#include "utils/system_info/system_info.h"
#include "utils/tasks/runtime.h"

namespace support {

struct AccountSetup {
  explicit AccountSetup(loopback::DemoAccount demo_account = loopback::DemoAccount())
      : account(std::move(demo_account)) {
    clock.set_wall(std::chrono::system_clock::now());  // the account's tokens are issued now
    account.serve(server);
  }

  talvo_sdk::services::ServiceTable services() const {
    using talvo_sdk::services::Service;
    talvo_sdk::services::ServiceTable services;
    services.replaced = {{Service::Account, server.url()}, {Service::Identity, server.url()}};
    return services;
  }

  // The debug texts of all messages that are there.
  std::vector<std::string> take_messages() {
    std::vector<std::string> texts;
    while (queue->free_slots() < talvo_sdk::messaging::Queue::kCapacity) {
      texts.push_back(talvo_sdk::json::debug(*queue->next({})));
    }
    return texts;
  }

  ManualClock clock;
  loopback::Server server;
  loopback::DemoAccount account;
  const std::shared_ptr<talvo_sdk::messaging::Queue> queue = std::make_shared<talvo_sdk::messaging::Queue>();
  const std::shared_ptr<const talvo_sdk::system_info::SystemInfo> system_info = describe_host();
  talvo_sdk::tasks::Runtime runtime{{.clock = clock}};

 private:
  // Each setup has a user of its own, and so its own entry in the process's key store.
  static std::shared_ptr<const talvo_sdk::system_info::SystemInfo> describe_host() {
    static std::atomic<int> number = 0;
    talvo_sdk::system_info::SystemInfo info;
    info.machine.name = "HOST";
    info.user.user_name = fmt::format("user{}", ++number);
    info.app_version = {2, 0, 1};
    return std::make_shared<const talvo_sdk::system_info::SystemInfo>(std::move(info));
  }
};

}  // namespace support
