// The system's thread functions, reached with the standard library's identifiers.
#include "common/threads.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <bit>
#include <utility>

#include "thread/thread.h"

namespace talvo {
namespace {

constexpr std::size_t kNameSize = 16;  // with the zero at the end

// The identifier holds nothing but the handle.
pthread_t Handle(std::thread::id thread) {
  return std::bit_cast<pthread_t>(thread);
}

}  // namespace

Thread::Thread(const std::string& name, std::function<void()> function)
    : thread_(platform::StartThread(
          name, function ? std::move(function) : [] {})) {}

Thread::~Thread() {
  if (pthread_equal(thread_, pthread_self())) {
    pthread_detach(thread_);
  } else {
    pthread_join(thread_, nullptr);
  }
}

std::int64_t GetCurrectThreadId() {
  return gettid();
}

bool SetThreadName(std::thread::id thread, const std::string& name) {
  return pthread_setname_np(Handle(thread), name.substr(0, kNameSize - 1).c_str()) == 0;
}

bool SetCurrentThreadName(const std::string& name) {
  return SetThreadName(std::this_thread::get_id(), name);
}

std::optional<std::string> GetThreadName(std::thread::id thread) {
  char name[kNameSize] = {};
  if (pthread_getname_np(Handle(thread), name, sizeof name) != 0) return std::nullopt;
  return name;
}

std::optional<std::string> GetCurrentThreadName() {
  return GetThreadName(std::this_thread::get_id());
}

int getProcessPriority(int process) {
  return getpriority(PRIO_PROCESS, process);
}

bool setProcessPriority(int process, int priority) {
  return setpriority(PRIO_PROCESS, process, priority) == 0;
}

int getThreadPriority(std::thread::id thread) {
  int policy;
  sched_param parameters{};
  return pthread_getschedparam(Handle(thread), &policy, &parameters) == 0 ? parameters.sched_priority : 0;
}

bool setThreadPriority(std::thread::id thread, int priority) {
  int policy;
  sched_param parameters{};
  if (pthread_getschedparam(Handle(thread), &policy, &parameters) != 0) return false;
  parameters.sched_priority = priority;
  return pthread_setschedparam(Handle(thread), policy, &parameters) == 0;
}

void WakeWithoutPreempting(std::thread::id thread) {
  int policy;
  sched_param parameters{};
  if (pthread_getschedparam(Handle(thread), &policy, &parameters) == 0 && policy == SCHED_OTHER)
    pthread_setschedparam(Handle(thread), SCHED_BATCH, &parameters);
}

}  // namespace talvo
