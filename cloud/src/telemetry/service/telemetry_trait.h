// What a producer of events asks of its telemetry service. How it gets one is told in setup.h.
//
// An event is accepted once it is stored; the service's worker then posts the events, oldest first. They survive
// restarts and outages until they are delivered, refused for good or too old. One whose reply was never read
// may arrive twice. What the database doesn't take waits in memory; when that is full, too, the event is refused.
//
// Any thread may call any operation. Only the two synchronous sends and `shutdown` wait for the network.
#pragma once

#include <chrono>
#include <filesystem>
#include <map>
#include <optional>
#include <stop_token>
#include <string>

#include "telemetry/events/event.h"
#include "telemetry/events/telemetry_error.h"
#include "telemetry/sender/request_hooks.h"
#include "types/enums.h"
#include "utils/expected.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::telemetry {

// Where events wait.
struct TelemetryStorageConfig {
  std::optional<std::filesystem::path> directory;  // of the database; absent: in memory
  std::optional<std::string> table_name;           // in place of the service's
};

struct TelemetryServiceConfig {
  std::string url;
  std::string table_name;   // becomes part of statements: it never comes from outside
  std::string client_name;  // tells this service's rows from others in the table
  TelemetryStorageConfig storage;
  std::optional<std::string> proxy;
  std::optional<std::chrono::seconds> connect_timeout_secs;  // absent: 2 s
  std::optional<std::chrono::seconds> timeout_secs;          // for a whole request; absent: 5 s
  std::optional<std::string> user_agent;
  std::optional<std::chrono::seconds> max_event_age;  // absent, and always without a directory: 48 hours
  HeaderProvider header_provider;                     // both may be empty
  RequestOverride request_override;
  bool needs_token = false;  // refused without a token, an event waits for one
  bool is_billed = false;    // an event goes only when the service finds fault with it, not after any refusal
  bool plain_json = true;    // false: each event in an Application Insights envelope
  types::enums::Environment environment = types::enums::Environment::Production;
};

class TelemetryTrait {
 public:
  using Result = Expected<void, TelemetryError>;

  virtual ~TelemetryTrait() = default;

  // ---- Start and end. Those that stop the worker wait for it: hold no lock that the header provider or the
  // request override takes.

  // Starts the worker, which opens the database and first posts what earlier runs have left.
  virtual Result initialize(TelemetryServiceConfig config) = 0;
  virtual bool is_initialized() const = 0;
  // Queues an exit event and delivers for at most ten seconds. Then the service is as new. The SDK's own end
  // doesn't use it, see delivery.h.
  virtual Result shutdown() = 0;
  // Lets the worker post what is stored, and cuts it off at the deadline. Later events are still stored. Does nothing
  // once the SDK's end has begun.
  virtual void stop_background_worker(tasks::Clock::Time deadline) = 0;
  virtual void restart_background_worker() = 0;

  // ---- Events that the service builds, with what it knows of the machine and the agent

  virtual Result application_start(std::string username, std::string device_id) = 0;
  virtual Result application_exit(std::string terminate_reason) = 0;
  virtual Result application_exit_synchronously(std::string terminate_reason,
                                                const std::stop_token& stop) = 0;
  // The events from here to the logout name this agent.
  virtual Result agent_login(std::string talvo_id, std::string workspace_key, std::string team_id,
                             std::string agent_id, std::string user_id, std::string workspace_id,
                             std::string model_type, std::string installer_id) = 0;
  virtual Result agent_logout(std::string workspace_key, std::string reason) = 0;
  virtual Result synthesis_event(bool enabled, std::string context, std::string reason, bool is_mic,
                                 std::string model_type, std::string agent_reason) = 0;
  virtual Result audio_session_changed(std::string process_name, std::string state, bool is_talvo_enabled,
                                       bool is_input_device_muted, std::string headset_in_use,
                                       std::string default_microphone, std::string model_version,
                                       std::string model_type) = 0;
  virtual Result screen_lock_event() = 0;
  virtual Result screen_unlock_event() = 0;
  virtual Result voice_personalisation_event(std::string action, std::string event_type, std::string reason,
                                             std::string used_mic, std::string model_version) = 0;
  virtual Result custom_event(std::string name, Properties properties) = 0;
  virtual Result frame_drops_detected(FrameDropsMetrics metrics) = 0;

  // ---- Events that the producer has built

  virtual Result send_raw_event(types::enums::TelemetryEventType event_type, std::string json_data) = 0;
  virtual Result enqueue_event(TelemetryEvent event) = 0;
  // Posts it at once, ahead of those that wait, within five seconds. When that fails for a reason that may pass,
  // or is stopped, the event is stored and that is a success too. Once the SDK's end has begun it is only stored.
  virtual Result send_event_synchronously(TelemetryEvent event, const std::stop_token& stop) = 0;

  // ---- Preflight: events are collected before it is known where they go. They leave in envelopes.

  virtual Result initialize_preflight(std::filesystem::path directory, std::string client_name,
                                      types::enums::Environment environment) = 0;
  // Begins to deliver. After a failure it may be called again.
  virtual Result promote_preflight(std::string url, types::enums::Environment environment,
                                   std::optional<std::string> instrumentation_key) = 0;
  // Drops what was collected. The service is then no longer initialised. Outside preflight it does nothing.
  virtual Result discard_preflight() = 0;
  // Another address for a service that has been promoted.
  virtual Result update_telemetry_config(std::string url, types::enums::Environment environment,
                                         std::optional<std::string> instrumentation_key) = 0;
  virtual bool is_preflight() const = 0;
  // Takes the place of the directory that `initialize_preflight` is given.
  virtual void set_config_directory(std::filesystem::path directory) = 0;

  // ---- What later events carry

  // By product, "AT" or "NC".
  virtual void set_model_versions(std::map<std::string, std::string> versions) = 0;
  // Rows stored under the former id stay with that id.
  virtual void set_client_id(std::string client_id) = 0;
};

}  // namespace talvo_sdk::telemetry
