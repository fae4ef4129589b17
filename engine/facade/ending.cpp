// Each object that a callback lets go of gets a thread, which first waits for the one before it.
#include "facade/ending.h"

#include <pthread.h>

#include <chrono>
#include <cstdlib>
#include <exception>
#include <future>
#include <mutex>
#include <new>

#include "common/log.h"
#include "common/threads.h"
#include "thread/thread.h"

namespace talvo {
namespace {

std::mutex mutex;  // guards the pointee

// Ready when all that was handed over has ended; without a state when there was nothing. Never destroyed: hosts
// may keep an SDK until the very end.
std::shared_future<void>& Ends() {
  static auto& ends = *new std::shared_future<void>;
  return ends;
}

// In a forked child no thread ends what the parent's callbacks have let go of. This may ask for no memory, since
// another thread of the parent may have been at it.
void ForgetEnds() {
  new (&mutex) std::mutex;
  new (&Ends()) std::shared_future<void>;
}

std::shared_future<void> CurrentEnds() {
  const std::lock_guard lock(mutex);
  return Ends();
}

// A host may end its program inside a callback. Then an SDK can't end, for it waits for that callback, and
// does no harm either; but a processor would meet the remains of libraries that are gone.
void AwaitEndsAtExit() {
  if (!CallbackScope::Active()) return AwaitEnds();
  if (const auto ends = CurrentEnds(); ends.valid()) ends.wait_for(std::chrono::seconds(1));
}

}  // namespace

void EndAfterCallback(std::function<void()> end) {
  [[maybe_unused]] static const int forgotten = pthread_atfork(nullptr, nullptr, ForgetEnds);
  const std::lock_guard lock(mutex);
  try {
    const platform::HostSignalsBlocked inherited;
    // A future keeps its function, which therefore lets go of everything by itself.
    Ends() = std::async(std::launch::async, [previous = Ends(), end = std::move(end)]() mutable {
               const CallbackScope not_to_be_waited_for;
               SetCurrentThreadName("TalvoEndTd");
               if (previous.valid()) previous.wait();
               previous = {};
               end();
               end = nullptr;
             }).share();
    // Again for each object: the process destroys last what was made first, and these may use what is new.
    std::atexit(AwaitEndsAtExit);
  } catch (const std::exception& error) {
    Log().error("EndAfterCallback: An object stays, since no thread can end it: {}", error.what());
  }
}

void AwaitEnds() {
  if (CallbackScope::Active()) return;
  if (const auto ends = CurrentEnds(); ends.valid()) ends.wait();
}

}  // namespace talvo
