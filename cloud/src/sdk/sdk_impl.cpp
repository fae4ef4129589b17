// Start and end of the cloud half, and its loop.
#include "sdk/sdk_impl.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <stdexcept>
#include <utility>
#include <variant>

#include "sdk/log.h"

namespace talvo_sdk::sdk {
namespace {

using messaging::Messages;
using namespace std::chrono_literals;

// For storing what must outlive the SDK. It takes that long only on a slow disk, or when another program
// keeps the database locked.
constexpr auto kLongestShutdown = 10s;

// The loss of any other message must end no wait: the caller would go on while its own request still runs.
bool may_be_awaited(const Messages& message) {
  return std::holds_alternative<Messages::Activate>(message.content) ||
         std::holds_alternative<Messages::ShouldDeactivate>(message.content) ||
         std::holds_alternative<Messages::Deactivate>(message.content) ||
         std::holds_alternative<Messages::Feedback>(message.content);
}

std::atomic<int> living = 0;  // SDKs of this process, which share its log

tasks::RuntimeSettings runtime_settings(tasks::Clock& clock) {
  return {
      .on_thread_start =
          [](std::string_view thread) { log.info("Thread '{}'[{}] started", thread, pthread_self()); },
      .on_thread_end =
          [](std::string_view thread) { log.info("Thread '{}'[{}] exiting", thread, pthread_self()); },
      .warn = [](std::string_view text) { untagged_log.text(logging::Level::Warn, text); },
      .clock = clock,
  };
}

}  // namespace

SdkImpl::SdkImpl(types::structs::SdkInitConfig config, const services::ServiceTable& services,
                 const MakeUserService& make_user, tasks::Clock& clock)
    : config_(std::move(config)),
      runtime_(runtime_settings(clock)),
      delivery_(services, runtime_settings(clock)),
      call_insights_(services, config_.env),
      user_(make_user(runtime_, delivery_, messaging::Sender(queue_))),
      state_(*user_, call_insights_, runtime_.shutdown_token(), delivery_.storing_token(),
             [this] { request_model_check(); }),
      loop_(runtime_.start([this](const std::stop_token&) { event_loop(); })) {
  stopped_.request_stop();
  if (!loop_) {
    runtime_.shut_down();  // the user service may have tasks already
    throw std::runtime_error("The system has no thread left for the SDK (see ulimit -u)");
  }
  ++living;
}

SdkImpl::~SdkImpl() {
  const tasks::Clock::Time start = runtime_.clock().now();
  request_stop();
  log.info("SdkImpl is being dropped - calling on_app_terminate for cleanup");
  finish_storing();
  // An event that only memory holds has no other chance, and gets its time from its storing on.
  delivery_.finish(std::max(start, delivery_.last_storing_in_memory()) + telemetry::kLongestDelivery);
  log.info("SdkImpl dropped successfully");
  if (--living == 0) logging::shutdown_logging();
  const std::unique_lock all_have_left(callers_);
}

void SdkImpl::request_stop() {
  delivery_.begin_end();
  runtime_.request_stop();
}

void SdkImpl::finish_storing() {
  queue_->end();
  if (runtime_.clock().sleep_for(kLongestShutdown, loop_ended_.get_token())) delivery_.stop_storing();
  loop_.wait();
  runtime_.shut_down();  // a task whose request was cut off may still be storing its event
}

// The loop heeds no stop: when the SDK ends it first hands on what the engine half has reported.
void SdkImpl::event_loop() {
  log.info("Event loop started");
  for (bool shutdown = false; !shutdown;) {
    Messages message = *queue_->next({});
    shutdown = std::holds_alternative<Messages::Shutdown>(message.content);
    const bool awaited = may_be_awaited(message);
    const bool processed = guarded([&] {
      state_.process_message(std::move(message));
      return true;
    });
    if (!processed && awaited) state_.report_lost_event();
  }
  queue_->close();
  loop_ended_.request_stop();
}

}  // namespace talvo_sdk::sdk
