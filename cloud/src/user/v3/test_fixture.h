// A client that is connected to a demo account, for this folder's tests.
//
//   TEST(Logout, ForgetsTheUser) {
//     ConnectedClient client;
//     ASSERT_TRUE(client.log_in());
//     ...
//   }
#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <mutex>
#include <string>
#include <vector>

#include <fmt/format.h>

#include "loopback/token.h"
#include "support/account_setup.h"
#include "support/next_message.h"
#include "user/v3/user_v3.h"

namespace talvo_sdk::user::v3 {

inline const std::stop_token kNeverStops;

// Writes down what it is told. It can't change the state, which stops no login and no logout.
class RecordingStateManager final : public endpoint::StateManagerTrait {
 public:
  void set_group_settings(const endpoint::GroupSettings& settings) override {
    add(fmt::format("settings: {}, {}, {}, {}, {} {}, {}, {}", settings.endpoint.user_id,
                    settings.endpoint.name, settings.group.id, settings.group.name, settings.app.model,
                    settings.app.version, settings.group_timezone, settings.bearer_token));
  }
  void set_bearer_token(const auth_token::JwtToken& token) override { add("token: " + token.token); }
  Expected<void, endpoint::EndpointError> update_state(const endpoint::StateUpdate& update) override {
    add(std::get<endpoint::LoggedInStatusChanged>(update).value ? "logged in" : "logged out");
    return Unexpected<endpoint::EndpointError>({endpoint::EndpointError::TelemetryError, "no telemetry"});
  }
  void set_counter_interval(std::chrono::seconds interval) override {
    add(fmt::format("counters: {}", interval.count()));
  }
  void set_call_metrics_interval(std::chrono::seconds interval) override {
    add(fmt::format("call metrics: {}", interval.count()));
  }
  void restart_background_workers() override {
    add("restart workers");
    if (on_restart) on_restart();
  }
  void stop_background_workers() override { add("stop workers"); }
  void finalize_active_call(bool synchronously) override {
    add(synchronously ? "end call and wait" : "end call");
  }

  void handle_screen_lock(bool locked) override { add(locked ? "screen locked" : "screen unlocked"); }
  endpoint::Result handle_endpoint_state_event(std::string_view report) override {
    add(fmt::format("state: {}", report));
    return {};
  }
  endpoint::Result handle_call_track_event(std::string_view report) override {
    add(fmt::format("call: {}", report));
    return {};
  }
  endpoint::EndpointState get_current_state() const override { return {.hardware_state = {.os = "Debian"}}; }

  // The client has no use for the rest.
  bool should_send_telemetry() const override { return false; }
  bool get_logged_in_status() const override { return false; }
  endpoint::Result update_states(const std::vector<endpoint::StateUpdate>&) override { return {}; }
  endpoint::Result update_state_synchronously(const endpoint::StateUpdate&) override { return {}; }
  endpoint::Result send_state_event(const endpoint::EndpointState&, bool) override { return {}; }
  endpoint::Result send_state_event_synchronously(const endpoint::EndpointState&, bool) override {
    return {};
  }
  endpoint::Result handle_raw_usage_event(std::string_view) override { return {}; }
  endpoint::Result publish_transcripts(const types::structs::TranscriptPublishEventData&) override {
    return {};
  }
  void drain_active_call(const std::string&, bool) override {}

  std::function<void()> on_restart;

  // What has come since the last look.
  std::vector<std::string> calls() {
    const std::lock_guard lock(mutex_);
    return std::exchange(calls_, {});
  }

 private:
  void add(std::string call) {
    const std::lock_guard lock(mutex_);
    calls_.push_back(std::move(call));
  }

  std::mutex mutex_;
  std::vector<std::string> calls_;
};

struct ConnectedClient : support::AccountSetup {
  using AccountSetup::AccountSetup;
  ~ConnectedClient() { runtime.shut_down(); }

  // Serves the account as it now is, logs in and takes the login's news from the queue.
  UserV3::Activation log_in() {
    account.serve(server);
    auto login = user.activate_user_inner(account.group_id, "agent", false, kNeverStops);
    if (login) user.set_is_activated(true);
    take_messages();
    return login;
  }

  UserV3::Result log_out(const UserError& reason = {UserError::UnknownError, "bye"}) {
    return user.deactivate_user_inner(
        reason, [] {}, kNeverStops);
  }

  std::string token(std::chrono::seconds lifetime) const {
    const auto now = std::chrono::floor<std::chrono::seconds>(clock.wall_now()).time_since_epoch();
    return loopback::token(
        {{"sub", account.endpoint_id}, {"iat", now.count()}, {"exp", (now + lifetime).count()}});
  }

  const endpoint::ProducerSetup producer_setup{runtime, delivery, types::enums::Environment::Staging,
                                               directory.path(), system_info};
  RecordingStateManager state_manager;
  UserV3 user{runtime,
              types::enums::Environment::Staging,
              services(),
              system_info,
              messaging::Sender(queue),
              state_manager,
              producer_setup,
              {directory.path() / "models", directory.path() / "dynamic"}};
};

// What the identity service answers to "POST /oauth2/uak/refresh".
inline std::string renewal(const std::string& access_token, const std::string& refresh_token) {
  return nlohmann::json{{"access_token", access_token},
                        {"refresh_token", refresh_token},
                        {"refresh_token_expires_at", "2099-01-01T00:00:00Z"}}
      .dump();
}

}  // namespace talvo_sdk::user::v3
