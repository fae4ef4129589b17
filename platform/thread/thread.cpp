// See thread.h.
#include "thread/thread.h"

#include <memory>
#include <system_error>
#include <utility>

namespace talvo::platform {
namespace {

struct Start {
  std::string name;
  std::function<void()> function;
};

// The signals that a thread of ours leaves to the host's threads: all but those that tell of its own faults
// and the profiler's.
sigset_t ForeignSignals() {
  sigset_t signals;
  sigfillset(&signals);
  for (int own : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP, SIGSYS, SIGPROF})
    sigdelset(&signals, own);
  return signals;
}

void* Run(void* argument) {
  const std::unique_ptr<Start> start(static_cast<Start*>(argument));
  if (!start->name.empty()) pthread_setname_np(pthread_self(), start->name.substr(0, 15).c_str());
  start->function();
  return nullptr;
}

}  // namespace

pthread_t StartThread(std::string name, std::function<void()> function, std::size_t stack_size) {
  auto start = std::make_unique<Start>(Start{std::move(name), std::move(function)});
  const sigset_t blocked = ForeignSignals();
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setsigmask_np(&attributes, &blocked);
  if (stack_size > 0) pthread_attr_setstacksize(&attributes, stack_size);
  pthread_t thread;
  const int error = pthread_create(&thread, &attributes, Run, start.get());
  pthread_attr_destroy(&attributes);
  if (error != 0) throw std::system_error(error, std::generic_category(), "no thread");
  (void)start.release();  // the thread deletes it
  return thread;
}

HostSignalsBlocked::HostSignalsBlocked() {
  const sigset_t blocked = ForeignSignals();
  pthread_sigmask(SIG_BLOCK, &blocked, &before_);
}

HostSignalsBlocked::~HostSignalsBlocked() {
  pthread_sigmask(SIG_SETMASK, &before_, nullptr);
}

}  // namespace talvo::platform
