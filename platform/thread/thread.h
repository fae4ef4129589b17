// Starts every thread of the SDK, in both halves. std::thread won't do: a thread must never take a signal that is
// for the host, and has to be told so before it runs.
#pragma once

#include <pthread.h>
#include <signal.h>

#include <cstddef>
#include <functional>
#include <string>

namespace talvo::platform {

// The thread is joined or detached with the functions of <pthread.h>. The kernel keeps the first 15 bytes of the
// name; without one it has that of its starter. A stack size of 0 leaves the choice to the system. Throws
// std::system_error when the system has no thread left.
pthread_t StartThread(std::string name, std::function<void()> function, std::size_t stack_size = 0);

// For threads that only a library can start: they inherit what the calling thread blocks while this lives.
class HostSignalsBlocked {
 public:
  HostSignalsBlocked();
  ~HostSignalsBlocked();
  HostSignalsBlocked(const HostSignalsBlocked&) = delete;
  HostSignalsBlocked& operator=(const HostSignalsBlocked&) = delete;

 private:
  sigset_t before_;
};

}  // namespace talvo::platform
