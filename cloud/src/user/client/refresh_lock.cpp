// Of several callers who find the token due, one renews it.
#include "user/client/refresh_lock.h"

namespace talvo_sdk::user {
namespace {

// A token with less than this left is renewed before its next use, in seconds.
constexpr std::int64_t kRefreshMargin = 300;

}  // namespace

bool is_due_for_renewal(const std::optional<UserCredential>& credential, const tasks::Clock& clock,
                        const logging::Logger& log) {
  if (!credential) return false;
  const std::int64_t remaining = credential->seconds_until_expiry(clock);
  if (remaining >= kRefreshMargin) return false;
  log.info("Access token expires in {}s, needs refresh", remaining);
  return true;
}

RefreshLock::Result RefreshLock::renew_if_due(const std::function<bool()>& is_due,
                                              const std::function<Result()>& renew,
                                              const std::stop_token& stop) {
  if (!is_due()) return {};
  const std::uint64_t renewals = renewals_;
  const std::lock_guard lock(mutex_);
  if (!is_due()) return {};                         // another caller has renewed it meanwhile
  if (renewals_ != renewals) return last_renewal_;  // or has tried in vain
  if (stop.stop_requested()) return stopped();
  last_renewal_ = renew();
  ++renewals_;
  return last_renewal_;
}

}  // namespace talvo_sdk::user
