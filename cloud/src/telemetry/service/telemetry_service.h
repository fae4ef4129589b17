// The telemetry service: stores what its producer reports, and has a worker post it. What each operation does is
// told in telemetry_trait.h.
//
//   an event --> EventStore --> Worker --> ResiliencyManager --> TelemetrySender --> the server
//
// Once initialised it costs one thread and one connection to the database. Its destruction cuts off the request
// under way and joins the worker; the rows stay.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>

#include "telemetry/service/delivery.h"
#include "telemetry/service/telemetry_trait.h"
#include "telemetry/service/worker.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::telemetry {

class AgentSlot;
class EventStore;
class TelemetrySender;
struct SendFailure;

class TelemetryService final : public TelemetryTrait {
 public:
  // Touches neither disk nor network.
  TelemetryService(Delivery& delivery, std::shared_ptr<const system_info::SystemInfo> system_info);
  ~TelemetryService() override;

  // ---- lifecycle.cpp

  Result initialize(TelemetryServiceConfig config) override;
  bool is_initialized() const override { return initialized_; }
  Result shutdown() override;
  void stop_background_worker(tasks::Clock::Time deadline) override;
  void restart_background_worker() override;
  void set_client_id(std::string client_id) override;

  // ---- operations.cpp

  Result application_start(std::string username, std::string device_id) override;
  Result application_exit(std::string terminate_reason) override;
  Result application_exit_synchronously(std::string terminate_reason, const std::stop_token& stop) override;
  Result agent_login(std::string talvo_id, std::string workspace_key, std::string team_id,
                     std::string agent_id, std::string user_id, std::string workspace_id,
                     std::string model_type, std::string installer_id) override;
  Result agent_logout(std::string workspace_key, std::string reason) override;
  Result synthesis_event(bool enabled, std::string context, std::string reason, bool is_mic,
                         std::string model_type, std::string agent_reason) override;
  Result audio_session_changed(std::string process_name, std::string state, bool is_talvo_enabled,
                               bool is_input_device_muted, std::string headset_in_use,
                               std::string default_microphone, std::string model_version,
                               std::string model_type) override;
  Result screen_lock_event() override;
  Result screen_unlock_event() override;
  Result voice_personalisation_event(std::string action, std::string event_type, std::string reason,
                                     std::string used_mic, std::string model_version) override;
  Result custom_event(std::string name, Properties properties) override;
  Result frame_drops_detected(FrameDropsMetrics metrics) override;
  void set_model_versions(std::map<std::string, std::string> versions) override;

  // ---- sending.cpp

  Result send_raw_event(types::enums::TelemetryEventType event_type, std::string json_data) override;
  Result enqueue_event(TelemetryEvent event) override;
  Result send_event_synchronously(TelemetryEvent event, const std::stop_token& stop) override;

  // ---- preflight.cpp

  Result initialize_preflight(std::filesystem::path directory, std::string client_name,
                              types::enums::Environment environment) override;
  Result promote_preflight(std::string url, types::enums::Environment environment,
                           std::optional<std::string> instrumentation_key) override;
  Result discard_preflight() override;
  Result update_telemetry_config(std::string url, types::enums::Environment environment,
                                 std::optional<std::string> instrumentation_key) override;
  bool is_preflight() const override { return preflight_; }
  void set_config_directory(std::filesystem::path directory) override;

 private:
  struct ImmutableConfig {
    std::string client_name;
    std::shared_ptr<const TelemetrySender> sender;
    types::enums::Environment environment;
  };

  // What the events that the service builds have in common.
  struct EventContext {
    CommonProperties common;
    ProductType model_type = ProductType::Unknown;
    std::string login_id;
  };

  void start_storing(const TelemetryStorageConfig& place, std::chrono::seconds max_event_age);
  void stop_worker();
  bool run_pass(const PassStop& stop);

  Expected<EventContext, TelemetryError> event_context() const;
  std::string model_version(const std::string& product_code) const;

  Result send_event(TelemetryEvent event);
  Result store_event_immediately_sync(TelemetryEvent event);
  Result handle_synchronous_failure(const TelemetryEvent& event, const SendFailure& failure);
  Result fallback_to_db_storage(const TelemetryEvent& event, const std::string& reason);

  Result set_target(const std::string& url, types::enums::Environment environment,
                    const std::optional<std::string>& instrumentation_key);

  // Copies of what the mutexes guard, and their replacement.
  std::optional<ImmutableConfig> config() const;
  void set_config(std::optional<ImmutableConfig> config);
  std::optional<std::filesystem::path> config_directory() const;
  std::shared_ptr<EventStore> store() const;

  Delivery& delivery_;
  const std::shared_ptr<const system_info::SystemInfo> system_info_;
  const std::shared_ptr<AgentSlot> agent_;  // shared with the senders

  // Held throughout each operation that starts, stops or redirects the service. The worker never takes it.
  std::mutex lifecycle_mutex_;
  std::atomic<bool> initialized_ = false;
  std::atomic<bool> preflight_ = false;

  // Held until a row is written, so that none goes into a store that has just been dropped.
  mutable std::mutex storage_mutex_;
  std::shared_ptr<EventStore> store_;
  tasks::Clock::WallTime last_moment_;  // at which a row was written
  std::chrono::nanoseconds since_last_moment_{0};

  // Held only to copy or to set what follows.
  mutable std::mutex mutex_;
  std::optional<ImmutableConfig> config_;
  std::optional<std::filesystem::path> config_directory_;
  std::map<std::string, std::string> model_versions_;

  Worker worker_;  // the last member, since it uses the others until it is joined
};

}  // namespace talvo_sdk::telemetry
