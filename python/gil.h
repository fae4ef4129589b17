// The interpreter's lock, where the SDK's threads and Python's meet.
//
//   const GilReleased released;  // while a Python thread waits for the SDK
//
//   const GilHeld held;          // while any thread calls Python
//   if (held) callable(42);
//
// When the interpreter ends, it takes down each thread that asks for its lock, and with it the process,
// because a thread can't leave C++ that way. So in the end nobody asks any more: the SDK's threads go on
// without Python, and Python's own stand still where they come back from the SDK or hand it an array.
#pragma once

#include <Python.h>

#include <shared_mutex>

namespace talvo::python {

class GilReleased {
 public:
  GilReleased() : thread_(PyEval_SaveThread()) {}
  ~GilReleased();
  GilReleased(const GilReleased&) = delete;
  GilReleased& operator=(const GilReleased&) = delete;

 private:
  PyThreadState* const thread_;
};

class GilHeld {
 public:
  GilHeld();
  ~GilHeld();
  GilHeld(const GilHeld&) = delete;
  GilHeld& operator=(const GilHeld&) = delete;

  // False in the end: then nothing of Python may be touched.
  explicit operator bool() const { return border_.owns_lock(); }

 private:
  std::shared_lock<std::shared_timed_mutex> border_;
  PyGILState_STATE state_ = PyGILState_UNLOCKED;
};

// To be called by the thread that ends the interpreter, right before it does. Waits for every GilHeld.
void EndGil();

}  // namespace talvo::python
