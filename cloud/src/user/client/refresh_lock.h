// When an access token is renewed, and the lock that lets a single renewal run.
//
// It is the one lock that spans a network request. Because a renewal puts its tokens into the credential that
// it began with, whoever stores, loads or clears a credential takes it too, always before the client's other
// locks. Whoever has waited for a renewal takes its outcome and doesn't try another. So the wait ends with the
// request's time-out, and at once when the runtime shuts down.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>

#include "types/user_error.h"
#include "user/credential/credential.h"
#include "utils/log/log.h"

namespace talvo_sdk::user {

// Whether the access token has less than five minutes left, which is noted in the client's log.
bool is_due_for_renewal(const std::optional<UserCredential>& credential, const tasks::Clock& clock,
                        const logging::Logger& log);

class RefreshLock {
 public:
  using Result = Expected<void, UserError>;

  void lock() { mutex_.lock(); }
  void unlock() { mutex_.unlock(); }

  // `renew` runs with the lock held. After a stop none begins.
  Result renew_if_due(const std::function<bool()>& is_due, const std::function<Result()>& renew,
                      const std::stop_token& stop);

 private:
  std::mutex mutex_;
  std::atomic<std::uint64_t> renewals_ = 0;  // so far; changes under the mutex
  Result last_renewal_;                      // under the mutex
};

}  // namespace talvo_sdk::user
