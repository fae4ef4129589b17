// Python callables as callbacks of the SDK, which calls, copies and drops them on threads of its own.
//
//   attributes.audio_pipeline_state_notify = wrap_gil<PipelineState&&>(callable);
//
// What the callable raises goes to Python's hook for unraisable exceptions, and the SDK goes on.
#pragma once

#include <nanobind/nanobind.h>

#include <exception>
#include <functional>
#include <list>
#include <memory>
#include <utility>

#include "gil.h"

namespace talvo::python {

// Holds a callable for threads that don't have the interpreter's lock.
class GilSafeCallable {
 public:
  explicit GilSafeCallable(nanobind::callable callable);
  ~GilSafeCallable();
  GilSafeCallable(const GilSafeCallable&) = delete;
  GilSafeCallable& operator=(const GilSafeCallable&) = delete;

  template <typename... Args>
  void Call(Args&&... args) const {
    const GilHeld held;
    if (!held) return;
    try {
      (*callable_)(std::forward<Args>(args)...);
    } catch (nanobind::python_error& error) {
      error.restore();
      nanobind::chain_error(PyExc_RuntimeError, "error in Talvo callback");
      PyErr_WriteUnraisable(callable_->ptr());
    } catch (const std::exception&) {
      PyErr_SetString(PyExc_RuntimeError, "non-Python exception in Talvo callback");
      PyErr_WriteUnraisable(callable_->ptr());
    }
  }

 private:
  // In a list of all, which is guarded by the interpreter's lock.
  std::list<nanobind::callable>::iterator callable_;
};

// To be called right before the interpreter ends. No callable is called after this, and all are let go: one
// that refers to the SDK's objects, as a function of the main program does, would keep them beyond the end.
void EndCallbacks();

// All copies of the returned function share one GilSafeCallable.
template <typename... Args>
std::function<void(Args...)> wrap_gil(nanobind::callable callable) {
  return [shared = std::make_shared<const GilSafeCallable>(std::move(callable))](Args... args) {
    shared->Call(std::forward<Args>(args)...);
  };
}

}  // namespace talvo::python
