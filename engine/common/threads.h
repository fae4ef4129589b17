// Threads with names and priorities, as the system's tools show them.
#pragma once

#include <pthread.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <thread>

namespace talvo {

// A thread that is joined when the object goes, unless it is the thread itself that destroys it. Leaves the host's
// signals to the host's threads.
class Thread {
 public:
  Thread(const std::string& name, std::function<void()> function);
  ~Thread();
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

 private:
  const pthread_t thread_;
};

// The kernel's number of the calling thread.
std::int64_t GetCurrectThreadId();

// Names longer than 15 bytes are cut.
bool SetThreadName(std::thread::id thread, const std::string& name);
bool SetCurrentThreadName(const std::string& name);
std::optional<std::string> GetThreadName(std::thread::id thread);
std::optional<std::string> GetCurrentThreadName();

// A process's nice value: the lower, the more time it gets.
int getProcessPriority(int process);
bool setProcessPriority(int process, int priority);

// A thread's priority within its scheduling policy; 0 when it can't be read.
int getThreadPriority(std::thread::id thread);
bool setThreadPriority(std::thread::id thread, int priority);

// A thread that is woken usually takes the core at once, even from the one that woke it. After this it waits
// for its turn, and still gets the same share of the time. A real-time thread stays as it is.
void WakeWithoutPreempting(std::thread::id thread);

}  // namespace talvo
