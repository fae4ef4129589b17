// The logged-in user, as the engine half knows it. What logins and heartbeats bring for conversion on the
// vendor's servers is handed on from here.
//
// Logins, heartbeats and logouts are told by one thread, in their order. Any thread may ask.
#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "common/account_records.h"

namespace talvo {

class UserSession {
 public:
  // The function may be called at any time, also after the session's end; its result may be empty.
  explicit UserSession(std::function<std::string()> get_access_token)
      : get_access_token_(std::move(get_access_token)) {}

  void Begin(const ActivationEventDataInternal& login);
  void Refresh(const HeartbeatEventDataInternal& heartbeat);
  void End();

  // Has the conversion servers know this user. They are told at each login; but the process has one
  // connection to them, and another SDK may have logged in since.
  void IdentifyToServers() const;

  bool IsActive() const;
  // Whether the user's group has the product.
  bool Has(ModelType product) const;

 private:
  const std::function<std::string()> get_access_token_;
  mutable std::mutex mutex_;
  bool active_ = false;
  std::string group_id_;
  std::string user_id_;
  std::vector<ModelType> products_;
};

}  // namespace talvo
