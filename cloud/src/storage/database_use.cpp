// A list that only grows, and is read without a lock: a child may be forked at any moment.
#include "storage/database_use.h"

#include <pthread.h>

#include <new>
#include <string>
#include <system_error>

namespace talvo_sdk::storage {
namespace {

namespace fs = std::filesystem;

struct KnownDatabase {
  const std::string name;
  KnownDatabase* const next;
  DatabaseUse use = {};
};

// Never destroyed, since a host may exit while the SDK's threads run.
constinit std::atomic<KnownDatabase*> databases = nullptr;

// A forked child has none of the threads that hold the locks.
void renew_locks() {
  for (KnownDatabase* known = databases; known; known = known->next)
    new (&known->use.closing) std::shared_mutex;
}

[[maybe_unused]] const int renewed = pthread_atfork(nullptr, nullptr, renew_locks);

// The folder is there before the file.
std::string name_of(const fs::path& database) {
  std::error_code error;
  const fs::path folder = fs::canonical(database.parent_path(), error);
  return (error ? database.parent_path() : folder).native() + '/' + database.filename().native();
}

}  // namespace

DatabaseUse& use_of(const fs::path& database) {
  const std::string name = name_of(database);
  for (KnownDatabase* first = databases;;) {
    for (KnownDatabase* known = first; known; known = known->next)
      if (known->name == name) return known->use;
    auto* const added = new KnownDatabase{name, first};
    if (databases.compare_exchange_strong(first, added)) return added->use;
    delete added;  // another thread has added one
  }
}

}  // namespace talvo_sdk::storage
