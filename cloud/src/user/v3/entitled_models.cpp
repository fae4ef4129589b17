// Which models the user may have. A host asks when it needs a processor, mostly because a call begins. So an
// outage of the account service takes nothing from a user for whom it has answered before.
#include <condition_variable>
#include <memory>
#include <mutex>

#include "user/client/refusal.h"
#include "user/v3/log.h"
#include "user/v3/records/models.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

using Models = Expected<std::vector<types::structs::EntitledModel>, UserError>;

// Whoever has an answer already waits no longer than this for a newer one.
constexpr std::chrono::seconds kLongestWait{5};

// What the service tells one thread while another waits for it.
class Answer {
 public:
  void set(Models models) {
    const std::lock_guard lock(mutex_);
    models_ = std::move(models);
    changed_.notify_all();
  }

  // None when it doesn't come in time.
  std::optional<Models> wait(tasks::Clock& clock, const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    clock.wait_until(changed_, lock, stop, clock.after(kLongestWait), [this] { return models_.has_value(); });
    return models_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::optional<Models> models_;
};

}  // namespace

Models UserV3::get_entitled_models_inner(const std::vector<std::string>& model_keys,
                                         const std::stop_token& stop) {
  std::unique_lock lock(ref_->mutex);
  const auto known = ref_->entitled_models.find(model_keys);
  if (known == ref_->entitled_models.end()) {
    lock.unlock();
    return ask_for_entitled_models(model_keys, stop);
  }
  const std::vector<types::structs::EntitledModel> last = known->second;
  lock.unlock();

  // The request has a thread of its own: a token may have to be renewed first, and no stop cuts that off.
  const auto answer = std::make_shared<Answer>();
  const tasks::Task request = runtime_.start([this, answer, model_keys](const std::stop_token& stop) {
    answer->set(ask_for_entitled_models(model_keys, stop));
  });
  const std::optional<Models> newer = request ? answer->wait(runtime_.clock(), stop) : std::nullopt;
  if (stop.stop_requested()) return stopped();
  if (newer && (*newer || refuses_user(newer->error()))) return *newer;
  log.warn("The account service's last answer on entitled models still holds: {}",
           newer ? newer->error().text() : "there is no newer one in time");
  return last;
}

Models UserV3::ask_for_entitled_models(const std::vector<std::string>& model_keys,
                                       const std::stop_token& stop) {
  const auto ask = [&](const Authorization& auth) {
    log.info("get_entitled_models for group {}, keys {}", auth.group_id, json::debug(model_keys));
    auto reply =
        request<EntitledModelsResponse>({ApiEndpoint::EntitledModels, {auth.group_id}, auth.access_token},
                                        EntitledModelsRequest{model_keys}, stop);
    // Another refusal may be about the keys, which the host has chosen.
    if (!reply && says_session_is_over(reply.error())) heed_refusal(reply.error(), auth);
    return reply;
  };
  auto auth = authorize(stop);
  auto reply = auth.and_then(ask);
  if (auth && !reply && reply.error().kind == UserError::TokenExpired) {
    auth = authorize(stop);  // renews the token: a call may be waiting for the models
    reply = auth.and_then(ask);
  }
  if (!reply) return fail(reply.error());
  log.info("Entitled models response: {}", json::debug(*reply));
  std::vector<types::structs::EntitledModel> models;
  for (const EntitledModel& model : reply->data.items) models.push_back(model.to_entitled_model());

  const std::lock_guard lock(ref_->mutex);
  if (ref_->session == auth->session) ref_->entitled_models[model_keys] = models;
  return models;
}

}  // namespace talvo_sdk::user::v3
