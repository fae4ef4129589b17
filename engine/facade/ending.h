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
// The process doesn't end before these objects.
#pragma once

#include <functional>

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

// `end` must not throw.
void EndOutsideCallbacks(std::function<void()> end);

// Returns when everything has ended that callbacks had let go of. Inside a callback it returns at once, since
// the callback may be what they wait for.
void AwaitEnds();

}  // namespace talvo
