// The operations that the engine half calls. Most start a task that asks the user service, which posts the
// outcome itself; the task only logs a failure.
#include <fmt/format.h>

#include <array>
#include <chrono>
#include <utility>

#include "bridge/conversions.h"
#include "proxy/proxy_manager.h"
#include "sdk/log.h"
#include "sdk/sdk_impl.h"
#include "utils/json/json.h"

namespace talvo_sdk::sdk {
namespace {

using bridge::from_bridge;
using bridge::to_bridge;
using messaging::Messages;
using messaging::Queue;
using namespace std::chrono_literals;

// From this on the engine half is warned that its messages pile up.
constexpr std::size_t kFewSlots = 128;

// Between the tries of a model check. After the last one the next heartbeat fetches the models.
constexpr std::array kRetryDelays = {15s, 30s, 60s};

constexpr std::string_view kPreferenceFailure = "Failed to update endpoint preferences";

template <typename Value>
types::structs::SdkResult outcome_of(const Expected<Value, user::UserError>& result) {
  if (!result) return user::user_error_to_sdk_result(result.error());
  return {.success = true};
}

}  // namespace

// Every method runs in here, so the destructor can wait until all callers have left.
template <typename Body>
std::invoke_result_t<Body> SdkImpl::call(const Body& body) noexcept {
  const std::shared_lock inside(callers_);
  return guarded(body);
}

// Whoever waits for the outcome hears of it even when the system has no thread left: the operation then runs
// here, with a token that has fired, and so only reports that it has failed.
template <typename Operation>
void SdkImpl::start_task(std::string_view failure, Operation operation) {
  const bool started = call([&] {
    tasks::Task task = runtime_.start(
        [this, failure, operation](const std::stop_token& stop) { run(failure, operation, stop); });
    const bool is_started(task);
    task.detach();
    return is_started;
  });
  if (!started) call([&] { run(failure, operation, stopped_.get_token()); });
}

// An operation that memory has run out for reports its failure in the same way. What there isn't enough for
// is mostly something large, such as a reply; but nobody may wait for ever even if nothing is left.
template <typename Operation>
void SdkImpl::run(std::string_view failure, const Operation& operation,
                  const std::stop_token& stop) noexcept {
  const auto finish = [&](const std::stop_token& stop) {
    return guarded([&] {
      logged(failure, operation(stop), stop);
      return true;
    });
  };
  if (!finish(stop) && !finish(stopped_.get_token())) state_.report_lost_event();
}

void SdkImpl::set_event_callback(std::unique_ptr<xlink::SdkEventCallback> callback) {
  // Throws when there is no memory: without a callback the engine half would hear of nothing.
  std::shared_ptr<const xlink::SdkEventCallback> shared = std::move(callback);
  call([&] { state_.set_event_callback(std::move(shared)); });
}

void SdkImpl::installer_id_verify(std::string installer_id) {
  start_task("Failed to verify installer id", [=, this](const std::stop_token& stop) {
    return user_->installer_id_verify(installer_id, stop);
  });
}

void SdkImpl::cached_activate_user() {
  start_task("Failed to activate user from cached credentials",
             [this](const std::stop_token& stop) { return user_->cached_activate_user(stop); });
}

void SdkImpl::auto_activate_user(bool force) {
  start_task("Failed to auto-activate user",
             [=, this](const std::stop_token& stop) { return user_->auto_activate_user(force, stop); });
}

void SdkImpl::activate_user(std::string group_id, std::string user_id, bool force) {
  start_task("Failed to activate user", [=, this](const std::stop_token& stop) {
    return user_->activate_user(group_id, user_id, force, stop);
  });
}

void SdkImpl::send_email_passcode(std::string email) {
  start_task("Failed to send passcode to email",
             [=, this](const std::stop_token& stop) { return user_->send_email_passcode(email, stop); });
}

void SdkImpl::verify_email_passcode(std::string passcode, bool force) {
  start_task("Failed to verify passcode", [=, this](const std::stop_token& stop) {
    return user_->verify_email_passcode(passcode, force, stop);
  });
}

void SdkImpl::oauth2_authenticate(xlink::OAuth2Config config) {
  start_task("Failed to OAuth2 authenticate",
             [this, config = from_bridge(std::move(config))](const std::stop_token& stop) {
               return user_->oauth2_authenticate(config, stop);
             });
}

xlink::ActivationEventData SdkImpl::activate_api_key(std::string api_key) {
  return call([&] {
    const std::stop_token stop = runtime_.shutdown_token();
    auto activation =
        logged("Failed to activate user via API key", user_->activate_api_key(api_key, stop), stop);
    if (!activation) activation = {user::user_error_to_sdk_result(activation.error())};
    return to_bridge(std::move(*activation));
  });
}

void SdkImpl::deactivate_user() {
  start_task("Failed to deactivate user", [this](const std::stop_token& stop) {
    return user_->deactivate_user({user::UserError::UnknownError, "User initiated deactivation"}, stop);
  });
}

void SdkImpl::submit_onboarding_form(xlink::OnboardingForm form) {
  start_task("Failed to submit onboarding form",
             [=, this](const std::stop_token& stop) { return user_->submit_onboarding_form(form, stop); });
}

// One task sends all that wait, so that the service keeps the value of the last call.
void SdkImpl::update_endpoint_preferences(xlink::UserPreferences preference) {
  const bool is_first = call([&] {
    const std::lock_guard lock(preferences_mutex_);
    preferences_.push_back(from_bridge(std::move(preference)));
    return preferences_.size() == 1;
  });
  if (!is_first) return;
  start_task(kPreferenceFailure, [this](const std::stop_token& stop) {
    send_preferences(stop);
    return user::UserTrait::Result();
  });
}

void SdkImpl::send_preferences(const std::stop_token& stop) {
  std::unique_lock lock(preferences_mutex_);
  for (; !preferences_.empty(); preferences_.pop_front()) {
    const types::structs::EndpointPreference& oldest = preferences_.front();
    lock.unlock();
    run(
        kPreferenceFailure,
        [&](const std::stop_token& stop) { return user_->update_endpoint_preferences(oldest, stop); }, stop);
    lock.lock();
  }
}

void SdkImpl::submit_feedback(bool sentiment, std::string description) {
  start_task("Failed to Submit Feedback", [=, this](const std::stop_token& stop) {
    return user_->submit_feedback(sentiment, description, config_.logs_dir, stop);
  });
}

void SdkImpl::request_model_check() {
  call([&] {
    const std::lock_guard lock(model_check_mutex_);
    model_check_ = runtime_.start([this](const std::stop_token& stop) { model_check_with_retry(stop); });
  });
}

void SdkImpl::model_check_with_retry(const std::stop_token& stop) {
  if (logged("request_model_check failed", user_->fetch_selected_models(stop), stop)) return;
  int retry = 0;
  for (const std::chrono::seconds delay : kRetryDelays) {
    if (stop.stop_requested()) return;
    const std::string name = fmt::format("request_model_check retry {}/{}", ++retry, kRetryDelays.size());
    log.info("{} in {}s", name, delay.count());
    if (!runtime_.clock().sleep_for(delay, stop)) return;
    if (logged(name + " failed", user_->fetch_selected_models(stop), stop)) {
      log.info("request_model_check succeeded on retry {}", retry);
      return;
    }
  }
  if (stop.stop_requested()) return;
  log.error("request_model_check exhausted all retries, will rely on heartbeat");
}

// Usage doesn't take the queue. A login or logout is a task and would overtake it there, and the sound would be
// billed to the wrong user. It is only added up in memory, so the caller doesn't wait.
void SdkImpl::send_telemetry_event(std::uint8_t event_type, std::string json) {
  const auto type = bridge::telemetry_event_type(event_type);
  call([&] {
    if (type == types::enums::TelemetryEventType::RawUsageEvent) {
      return user_->handle_telemetry_event(type, json, runtime_.shutdown_token());
    }
    send_message_with_backpressure_log(fmt::format("TelemetryEvent({})", json::debug(type)),
                                       Messages::TelemetryEvent{type, std::move(json)});
  });
}

void SdkImpl::publish_transcripts(std::string json) {
  call([&] {
    send_message_with_backpressure_log("TranscriptPublish", Messages::TranscriptPublish{std::move(json)});
  });
}

void SdkImpl::notify_qsi_drain(std::string call_id) {
  call([&] {
    send_message_with_backpressure_log("QSIDrainEvent", Messages::QSIDrainEvent{std::move(call_id)});
  });
}

void SdkImpl::send_message_with_backpressure_log(const std::string& label, Messages message) {
  if (queue_->try_post(message)) {
    const std::size_t free = queue_->free_slots();
    if (free <= kFewSlots) {
      log.warn("Message channel near capacity (free={}/{}) while posting {}", free, Queue::kCapacity, label);
    }
  } else if (queue_->is_closed()) {
    log.error("Message channel closed; dropping {}", label);
  } else {
    log.warn("Message channel saturated (free=0/{}); blocking caller to post {}", Queue::kCapacity, label);
    if (!queue_->post_when_free(std::move(message))) {
      log.error("Failed to post {} after blocking_send: channel closed", label);
    }
  }
}

// A login may have ended just now; the dashboard's client then hears of it by a message.
template <typename Operation>
void SdkImpl::start_calls_task(std::string_view failure, Operation operation) {
  start_task(failure, [this, operation = std::move(operation)](const std::stop_token& stop) {
    queue_->wait_until_handled(stop);
    return operation(stop);
  });
}

void SdkImpl::get_call_list(std::uint32_t page_size) {
  start_calls_task("get_call_list failed", [=, this](const std::stop_token& stop) {
    auto calls = call_insights_.get_call_list(page_size, stop);
    queue_->post(Messages::CallList{{{outcome_of(calls), calls.value_or(std::vector<xlink::CallInfo>())}}});
    return calls;
  });
}

void SdkImpl::get_call_insights(std::string call_id) {
  start_calls_task("get_call_insights failed", [=, this](const std::stop_token& stop) {
    auto insights = call_insights_.get_call_insights(call_id, stop);
    queue_->post(Messages::CallInsights{
        {{outcome_of(insights), call_id, insights ? std::optional(*insights) : std::nullopt}}});
    return insights;
  });
}

void SdkImpl::update_call_insights(std::string call_id, xlink::UpdateCallInsightsData changes) {
  start_calls_task("update_call_insights failed",
                   [=, this, changes = from_bridge(std::move(changes))](const std::stop_token& stop) {
                     auto updated = call_insights_.update_call_insights(call_id, changes, stop);
                     if (!updated) queue_->post(Messages::CallInsightsUpdate{call_id, {}});
                     return updated;
                   });
}

std::string SdkImpl::get_proxy_for_url(std::string_view url) {
  return call([&] { return proxy::ProxyManager::instance().resolve_for(std::string(url)).value_or(""); });
}

std::string SdkImpl::get_access_token() {
  return call([&] {
    const std::stop_token stop = runtime_.shutdown_token();
    return logged("Failed to get the access token", user_->get_access_token(stop), stop).value_or("");
  });
}

std::uint8_t SdkImpl::get_portal_version() {
  return call([&] { return static_cast<std::uint8_t>(user_->get_portal_version()); });
}

std::optional<std::vector<xlink::EntitledModel>> SdkImpl::get_entitled_models(
    std::vector<std::string> model_keys) {
  return call([&]() -> std::optional<std::vector<xlink::EntitledModel>> {
    const std::stop_token stop = runtime_.shutdown_token();
    auto models = logged("Failed to get entitled models", user_->get_entitled_models(model_keys, stop), stop);
    if (!models) return std::nullopt;
    return std::move(*models);
  });
}

}  // namespace talvo_sdk::sdk
