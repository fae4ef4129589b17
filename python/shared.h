// An object of the SDK in the hands of Python. Its end can wait for threads that run callbacks, so it goes
// while the interpreter's lock is released.
#pragma once

#include <memory>
#include <utility>

#include "gil.h"

namespace talvo::python {

template <typename T>
class PyShared {
 public:
  explicit PyShared(std::shared_ptr<T> object) : object_(std::move(object)) {}
  PyShared(const PyShared&) = default;
  PyShared(PyShared&&) = default;
  ~PyShared() { close(); }

  // Null once closed. Keeps the object while a call runs, whatever other threads do with this one.
  std::shared_ptr<T> get() const { return object_; }

  void close() {
    std::shared_ptr<T> last = std::move(object_);
    if (!last) return;
    const GilReleased released;
    last.reset();
  }

 private:
  std::shared_ptr<T> object_;
};

}  // namespace talvo::python
