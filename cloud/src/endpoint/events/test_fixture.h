// What the tests of the endpoint's producers work with. A fixture adds the producer:
//
//   struct Counting : TestEndpoint {
//     MetricsCounter counter{setup, token};
//   };
#pragma once

#include <cstdint>
#include <memory>
#include <numeric>
#include <string>
#include <string_view>
#include <vector>

#include "endpoint/events/event_channel.h"
#include "endpoint/records/group_settings.h"
#include "loopback/token.h"
#include "support/delivery_setup.h"
#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

struct TestEndpoint : support::DeliverySetup {
  // The bodies that have arrived once the workers have settled.
  std::vector<json::Any> events(std::string_view pattern) {
    std::vector<json::Any> parsed;
    for (const std::string& body : delivered(pattern)) parsed.push_back(json::Any::parse(body));
    return parsed;
  }

  // One counter of each of them.
  std::vector<std::uint64_t> counted(std::string_view pattern, const std::string& key) {
    std::vector<std::uint64_t> values;
    for (const json::Any& event : events(pattern)) values.push_back(event.at("metrics").at(key));
    return values;
  }

  std::uint64_t sum(std::string_view pattern, const std::string& key) {
    const std::vector<std::uint64_t> values = counted(pattern, key);
    return std::reduce(values.begin(), values.end());
  }

  tasks::Runtime runtime{{.clock = clock}};
  const ProducerSetup setup{runtime, delivery, types::enums::Environment::Staging, directory.path() / "data",
                            system_info};
  const std::shared_ptr<TokenSlot> token = std::make_shared<TokenSlot>();
  GroupSettings settings{
      {"u1", "Ann Lee"}, {"g1", "Team"}, {"v1", "2.0.1"}, "America/New_York", loopback::token_for("A")};
};

}  // namespace talvo_sdk::endpoint
