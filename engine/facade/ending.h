// Ends what has threads to wait for, wherever its owner lets go of it.
//
// An SDK or a processor that ends waits for its threads. A host's callback runs on one of these threads, and
// may destroy the very object that called it. Threads that run callbacks are therefore marked; what is
// destroyed on them ends on a thread of its own, one object after the other:
//
//   const CallbackScope in_callback;      // around the call of a host's function
//   ...
//   EndOutsideCallbacks([processor] { processor->Close(); });  // at once, or after the callback
//
// The process doesn't end before these objects. But a forked child has copies of them, and none of their threads: to
// end a copy would be to wait for these, or to free what they were using. So in a child the copies stay.
#pragma once

#include <unistd.h>

#include <functional>
#include <new>
#include <utility>

namespace talvo {

class CallbackScope {
 public:
  CallbackScope() { ++depth; }
  ~CallbackScope() { --depth; }
  CallbackScope(const CallbackScope&) = delete;
  CallbackScope& operator=(const CallbackScope&) = delete;

  // Whether the caller is inside a host's callback.
  static bool Active() { return depth > 0; }

 private:
  static inline thread_local int depth = 0;
};

// A member of an object with threads, which remembers their process.
class HomeProcess {
 public:
  bool IsThisOne() const { return getpid() == id_; }

 private:
  const pid_t id_ = getpid();
};

void EndAfterCallback(std::function<void()> end);

// `end` must not throw. Outside callbacks this needs no memory, so that an end always comes.
template <typename End>
void EndOutsideCallbacks(End end) {
  if (!CallbackScope::Active()) return end();
  try {
    EndAfterCallback(std::move(end));
  } catch (const std::bad_alloc&) {
    // Nothing is left to end it with: the object stays.
  }
}

// Returns when everything has ended that callbacks had let go of. Inside a callback it returns at once, since
// the callback may be what they wait for.
void AwaitEnds();

}  // namespace talvo
