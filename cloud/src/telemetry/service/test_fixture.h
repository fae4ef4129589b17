// A telemetry service for the tests of this folder and of routing/: table "t", client "c", target "/v2/track".
#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "storage/sqlite_storage.h"
#include "support/delivery_setup.h"
#include "telemetry/service/telemetry_service.h"

namespace talvo_sdk::telemetry {

using Texts = std::vector<std::string>;

struct Producer : support::DeliverySetup {
  void start() {
    ASSERT_TRUE(service.initialize(config));
    settle();
  }

  // Leaves the bodies waiting, with the worker stopped.
  void store(const Texts& bodies) {
    if (!service.is_initialized()) start();
    service.stop_background_worker(clock.now());
    for (const std::string& body : bodies) ASSERT_TRUE(queue(body));
  }

  TelemetryTrait::Result queue(const std::string& body) { return service.enqueue_event(raw(body)); }
  static TelemetryEvent raw(const std::string& body) { return RawEvent{.json_data = body}; }

  std::unique_ptr<storage::SqliteStorage> database() const {
    return storage::SqliteStorage::open(directory.path()).value();
  }

  // "Pending 1" for each row: its status and how often it has failed.
  Texts rows(const std::string& table = "t") const {
    Texts texts;
    const auto rows = database()->select(table, {"status || ' ' || retry_count AS row"}, "1 ORDER BY rowid");
    for (const storage::Row& row : rows.value()) texts.push_back(row.at("row"));
    return texts;
  }

  TelemetryServiceConfig config{.url = server.url("/v2/track"),
                                .table_name = "t",
                                .client_name = "c",
                                .storage = {directory.path()},
                                .environment = types::enums::Environment::Staging};
  TelemetryService service{delivery, system_info};
};

inline std::string error_of(const TelemetryTrait::Result& result) {
  return result ? "" : result.error().text();
}

}  // namespace talvo_sdk::telemetry
