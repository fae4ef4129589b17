// What a producer of telemetry works with: a Delivery on a clock that stands still, event services on loopback
// that take everything, and a directory for the database. A test's fixture adds the producer:
//
//   struct Host : support::DeliverySetup {
//     PreLoginService service{delivery, environment, directory.path(), system_info};
//   };
//   host.service.try_send(...);
//   EXPECT_THAT(host.delivered("POST /api/v1/events/pre-login"), SizeIs(1));
//
// Its test program links cloud_telemetry_service and tools_loopback.
#pragma once

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "loopback/server.h"
#include "services/services.h"
#include "support/manual_clock.h"
#include "support/temporary_directory.h"
#include "telemetry/service/delivery.h"
#include "utils/system_info/system_info.h"

namespace support {

struct DeliverySetup {
  DeliverySetup() {
    for (const char* pattern :
         {"POST /api/v1/events/*", "POST /api/v1/calls/*/transcripts", "POST /v2/track"}) {
      server.on(pattern, loopback::Reply{});
    }
  }

  talvo_sdk::services::ServiceTable services() const {
    using enum talvo_sdk::services::Service;
    talvo_sdk::services::ServiceTable services;
    for (const auto service : {Account, Identity, Events, Transcripts, Legacy})
      services.replaced[service] = server.url();
    return services;
  }

  // Returns when each running worker has tried to post all that is stored. The clock stands still, so a request
  // that the server holds back holds this up too.
  void settle() { delivery.await_workers(clock.after(std::chrono::seconds(1))); }

  // The bodies of the requests that fit, once the workers have settled.
  std::vector<std::string> delivered(std::string_view pattern = "*") {
    settle();
    std::vector<std::string> bodies;
    for (const loopback::Request& request : server.requests(pattern)) bodies.push_back(request.body);
    return bodies;
  }

  ManualClock clock;
  loopback::Server server;
  const TemporaryDirectory directory;
  const std::shared_ptr<const talvo_sdk::system_info::SystemInfo> system_info = describe_host();
  talvo_sdk::telemetry::Delivery delivery{services(), {.clock = clock}};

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
