// The store itself: one map for the process.
#include "utils/keychain/keychain.h"

#include <map>
#include <mutex>

namespace talvo_sdk::keychain {
namespace {

struct Store {
  std::mutex mutex;
  std::map<std::pair<std::string, std::string>, std::string> secrets;  // by service and account
};

// Never destroyed, since threads may still use it while the process ends.
Store& store() {
  static auto* const store = new Store;
  return *store;
}

Unexpected<KeychainError> no_entry() {
  return Unexpected<KeychainError>({"No matching credential found", true});
}

}  // namespace

Expected<std::string, KeychainError> Keychain::load() const {
  const std::lock_guard lock(store().mutex);
  const auto secret = store().secrets.find({service_, account_});
  if (secret == store().secrets.end()) return no_entry();
  return secret->second;
}

void Keychain::save(std::string text) const {
  const std::lock_guard lock(store().mutex);
  store().secrets.insert_or_assign({service_, account_}, std::move(text));
}

Expected<void, KeychainError> Keychain::clear() const {
  const std::lock_guard lock(store().mutex);
  if (store().secrets.erase({service_, account_}) == 0) return no_entry();
  return {};
}

}  // namespace talvo_sdk::keychain
