// What is remembered of a login, and what the conversion servers are told of it.
#include "facade/user_session.h"

#include <algorithm>

#include "audio/remote/remote_sdk_wrapper.h"

namespace talvo {
namespace {

template <typename Event>
void UpdateServers(const Event& event) {
  RemoteSDKWrapper& servers = RemoteSDKWrapper::GetInstance();
  if (event.lt_configuration_internal) servers.UpdateLtParams(*event.lt_configuration_internal);
  servers.UpdateRemoteInferencingSettings(event.settings_internal.remote_inferencing);
}

}  // namespace

void UserSession::Begin(const ActivationEventDataInternal& login) {
  {
    const std::lock_guard lock(mutex_);
    active_ = true;
    group_id_ = login.group_info.id;
    user_id_ = login.user_info.id;
    products_ = login.features;
  }
  IdentifyToServers();
  UpdateServers(login);
}

void UserSession::IdentifyToServers() const {
  const std::lock_guard lock(mutex_);
  RemoteSDKWrapper::GetInstance().SetAuthContextProvider(
      [group = group_id_, user = user_id_, get_access_token = get_access_token_] {
        return AuthContext{group, user, get_access_token()};
      });
}

void UserSession::Refresh(const HeartbeatEventDataInternal& heartbeat) {
  {
    const std::lock_guard lock(mutex_);
    products_ = heartbeat.features;
  }
  UpdateServers(heartbeat);
}

void UserSession::End() {
  const std::lock_guard lock(mutex_);
  active_ = false;
}

bool UserSession::IsActive() const {
  const std::lock_guard lock(mutex_);
  return active_;
}

bool UserSession::Has(ModelType product) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::count(products_, product) > 0;
}

}  // namespace talvo
