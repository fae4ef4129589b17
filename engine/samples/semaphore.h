// Wakes a waiting thread without any lock, so that an audio thread may do it. A Post() before the Wait() is
// not lost. (std::counting_semaphore of this compiler can sleep for ever.)
#pragma once

#include <semaphore.h>

namespace talvo {

class Semaphore {
 public:
  Semaphore() { sem_init(&semaphore_, 0, 0); }
  ~Semaphore() { sem_destroy(&semaphore_); }
  Semaphore(const Semaphore&) = delete;
  Semaphore& operator=(const Semaphore&) = delete;

  void Post() { sem_post(&semaphore_); }
  void Wait() {
    while (sem_wait(&semaphore_) != 0) {  // a signal interrupted it
    }
  }

 private:
  sem_t semaphore_;
};

}  // namespace talvo
