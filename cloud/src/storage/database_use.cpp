// A list that only grows, and is read without a lock: a child may be forked at any moment.
#include "storage/database_use.h"

#include <pthread.h>
#include <sys/stat.h>

#include <new>

namespace talvo_sdk::storage {
namespace {

struct KnownDatabase {
  const dev_t device;
  const ino_t inode;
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

}  // namespace

DatabaseUse& use_of(const std::filesystem::path& database) {
  struct stat file {};  // stays empty while there is none
  stat(database.c_str(), &file);
  for (KnownDatabase* first = databases;;) {
    for (KnownDatabase* known = first; known; known = known->next)
      if (known->device == file.st_dev && known->inode == file.st_ino) return known->use;
    auto* const added = new KnownDatabase{file.st_dev, file.st_ino, first};
    if (databases.compare_exchange_strong(first, added)) return added->use;
    delete added;  // another thread has added one
  }
}

}  // namespace talvo_sdk::storage
