// A user service without services. It keeps all calls as texts, "activate_user g a true", and does what the
// test says:
//
//   FakeUser user;
//   user.answer = [](const std::string& call, const std::stop_token& stop) -> Result { block, throw or fail };
//   SdkImpl sdk({}, {}, user.maker());
//   user.sender->post(...);  // once the SDK has made the service
#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "messaging/queue.h"
#include "support/received.h"
#include "telemetry/service/delivery.h"
#include "user/user_trait.h"
#include "utils/json/json.h"
#include "utils/tasks/runtime.h"

namespace support {

// What the test holds. It outlives the service, which belongs to the SDK.
struct FakeUser {
  using Result = talvo_sdk::user::UserTrait::Result;

  // A call is added before answer runs, so a test can see it here while the answer still blocks.
  Received<std::string> calls;
  // Runs on the thread that makes the call. The text is the same one that calls receives, so a
  // test can compare it to pick the call that it wants to hold up or fail.
  std::function<Result(const std::string& call, const std::stop_token& stop)> answer =
      [](const std::string&, const std::stop_token&) { return Result(); };
  // Empty until the function from maker() has run; don't dereference it earlier.
  std::optional<talvo_sdk::messaging::Sender> sender;

  // The return type is deduced, so this can be called only after the definition at the end of the
  // file, which in turn needs the complete FakeUserService.
  auto maker();
};

// Each override writes its name and arguments as one text and hands it to call(), which records it
// and asks the test for the result. Where the interface wants a value, a fixed one is made up on
// success. The class has no state besides the reference to FakeUser, so a test sees the same
// record whichever thread calls.
class FakeUserService : public talvo_sdk::user::UserTrait {
  using Stop = std::stop_token;
  using Activation = talvo_sdk::types::structs::ActivationEventData;
  using Model = talvo_sdk::types::structs::EntitledModel;
  using UserError = talvo_sdk::user::UserError;
  template <typename T>
  using Expected = talvo_sdk::Expected<T, UserError>;

 public:
  explicit FakeUserService(FakeUser& user) : user_(user) {}

  Result installer_id_verify(const std::string& id, const Stop& stop) override {
    return call(stop, "installer_id_verify {}", id);
  }
  Result cached_activate_user(const Stop& stop) override { return call(stop, "cached_activate_user"); }
  Result auto_activate_user(bool force, const Stop& stop) override {
    return call(stop, "auto_activate_user {}", force);
  }
  Result activate_user(const std::string& group, const std::string& user, bool force,
                       const Stop& stop) override {
    return call(stop, "activate_user {} {} {}", group, user, force);
  }
  Result send_email_passcode(const std::string& email, const Stop& stop) override {
    return call(stop, "send_email_passcode {}", email);
  }
  Result verify_email_passcode(const std::string& passcode, bool force, const Stop& stop) override {
    return call(stop, "verify_email_passcode {} {}", passcode, force);
  }
  // Of the configuration, just the mechanism and the code go into the text.
  Result oauth2_authenticate(const talvo_sdk::types::structs::OAuth2Config& config,
                             const Stop& stop) override {
    return call(stop, "oauth2_authenticate {} {}", talvo_sdk::json::debug(config.mechanism), config.code);
  }
  Expected<Activation> activate_api_key(const std::string& key, const Stop& stop) override {
    // map() makes the activation when the answer is a success; an error from the test passes
    // through unchanged.
    return call(stop, "activate_api_key {}", key).map([] { return Activation{{.success = true}}; });
  }
  Result deactivate_user(const UserError& reason, const Stop& stop) override {
    return call(stop, "deactivate_user {}", reason.text());
  }
  Result update_endpoint_preferences(const talvo_sdk::types::structs::EndpointPreference& preference,
                                     const Stop& stop) override {
    // The whole preference is written as JSON, so a test that compares the text depends on how its
    // fields are serialised.
    return call(stop, "update_endpoint_preferences {}", talvo_sdk::json::write(preference));
  }
  Result submit_feedback(bool sentiment, const std::string& description, const std::string& logs_dir,
                         const Stop& stop) override {
    return call(stop, "submit_feedback {} {} {}", sentiment, description, logs_dir);
  }
  Result submit_onboarding_form(const talvo_sdk::types::structs::OnboardingForm& form,
                                const Stop& stop) override {
    // Just the first name stands for the form.
    return call(stop, "submit_onboarding_form {}", form.first_name);
  }
  Result fetch_selected_models(const Stop& stop) override { return call(stop, "fetch_selected_models"); }
  // This method returns nothing, so an error in the answer is dropped. An answer that blocks or
  // throws still acts on the caller. The same goes for the other void methods below.
  void handle_telemetry_event(talvo_sdk::types::enums::TelemetryEventType type, const std::string& json,
                              const Stop& stop) override {
    (void)call(stop, "handle_telemetry_event {} {}", talvo_sdk::json::debug(type), json);
  }
  void handle_screen_lock(bool locked, const Stop& stop) override {
    (void)call(stop, "handle_screen_lock {}", locked);
  }
  // The JSON is an argument and not part of the format, so its braces appear in the text as they
  // are.
  void publish_transcripts(const std::string& json, const Stop& stop) override {
    (void)call(stop, "publish_transcripts {}", json);
  }
  void notify_qsi_drain(const std::string& call_id, const Stop& stop) override {
    (void)call(stop, "notify_qsi_drain {}", call_id);
  }
  void handle_shutdown(const Stop& stop) override { (void)call(stop, "handle_shutdown"); }
  Expected<std::string> get_access_token(const Stop& stop) override {
    return call(stop, "get_access_token").map([] { return std::string("token"); });
  }
  // The interface passes no stop token here, so the answer gets an empty one that can't ever be
  // stopped. An answer that waits for a stop would hang on this call.
  talvo_sdk::user::PortalVersion get_portal_version() override {
    (void)call({}, "get_portal_version");
    return talvo_sdk::user::PortalVersion::Current;
  }
  Expected<std::vector<Model>> get_entitled_models(const std::vector<std::string>& keys,
                                                   const Stop& stop) override {
    // The keys "a" and "b" give "get_entitled_models a b"; without keys the text ends in a blank.
    // Two default models come back, however many keys were asked for.
    return call(stop, "get_entitled_models {}", fmt::join(keys, " ")).map([] {
      return std::vector<Model>(2);
    });
  }

 private:
  // The one way to the test for all the overrides. The format is checked at compile time, so a
  // placeholder without an argument doesn't build.
  template <typename... Args>
  Result call(const Stop& stop, fmt::format_string<Args...> format, Args&&... args) {
    const std::string call = fmt::format(format, std::forward<Args>(args)...);
    user_.calls.Add(call);
    // The caller's own token is passed on, so an answer can wait until the SDK asks for a stop.
    return user_.answer(call, stop);
  }

  FakeUser& user_;
};

// The function it returns keeps a pointer to this FakeUser, which must therefore not move or go
// away before the service does.
inline auto FakeUser::maker() {
  return [this](talvo_sdk::tasks::Runtime&, talvo_sdk::telemetry::Delivery&,
                talvo_sdk::messaging::Sender sender) {
    // The parameter hides the member, hence "this->". If another service is made, its sender
    // replaces the earlier one.
    this->sender = std::move(sender);
    return std::make_unique<FakeUserService>(*this);
  };
}

}  // namespace support
