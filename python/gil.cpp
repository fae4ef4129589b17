// Lets threads of the SDK into the interpreter, until it ends.
#include "gil.h"

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

namespace talvo::python {
namespace {

using namespace std::chrono_literals;

// What calls Python for longer is stuck, and must not keep the process from ending.
constexpr auto kLongestCall = 5s;
// From EndGil() to the end, unless the program's other exit functions have something to wait for.
constexpr auto kLastMoments = 1s;

// Shared while a thread asks for the lock, and as long as a GilHeld lives. Lets them in while EndGil() waits.
std::shared_timed_mutex border;
std::atomic<bool> ending = false;
std::atomic<std::thread::id> ending_thread;

bool InterpreterEnds() {
#if PY_VERSION_HEX >= 0x030D0000
  return Py_IsFinalizing();
#else
  return _Py_IsFinalizing();
#endif
}

// Whether the interpreter can't end before the caller lets go of `border`.
bool IsSafe() {
  return !ending || std::this_thread::get_id() == ending_thread;
}

}  // namespace

GilReleased::~GilReleased() {
  std::shared_lock crossing(border);
  if (!IsSafe()) {
    crossing.unlock();
    std::this_thread::sleep_for(kLastMoments);
    while (InterpreterEnds()) pause();
  }
  PyEval_RestoreThread(thread_);
}

GilHeld::GilHeld() : border_(border) {
  if (ending) {
    border_.unlock();
  } else {
    state_ = PyGILState_Ensure();
  }
}

GilHeld::~GilHeld() {
  if (border_) PyGILState_Release(state_);
}

void EndGil() {
  ending_thread = std::this_thread::get_id();
  ending = true;
  const GilReleased released;
  if (border.try_lock_for(kLongestCall)) border.unlock();
}

}  // namespace talvo::python
