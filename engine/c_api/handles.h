// The objects behind the handles that C hosts hold.
//
// A handle is a number in the shape of a pointer. None is ever used twice, and nothing is read where it
// points: one that was destroyed, belongs to an object of another kind or was made up is simply not found.
//
// An object has a function Enter(), and doesn't end before those have left who got in.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "c_api/talvo_c.h"

namespace talvo::c_api {

inline std::atomic<std::uintptr_t> last_handle = 0;

template <typename Handle, typename Object>
class Handles {
 public:
  Handle* Add(std::shared_ptr<Object> object) {
    const std::uintptr_t number = ++last_handle;
    const std::lock_guard lock(mutex_);
    objects_.emplace(number, std::move(object));
    return reinterpret_cast<Handle*>(number);  // NOLINT(performance-no-int-to-ptr)
  }

  // Returns the status that `body` makes of the object. Its end may come at the same time, on any thread.
  template <typename Body>
  int Use(const Handle* handle, const Body& body) {
    std::unique_lock lock(mutex_);
    const auto found = objects_.find(reinterpret_cast<std::uintptr_t>(handle));
    if (found == objects_.end()) return TALVO_INVALID_ARGUMENT;
    Object& object = *found->second;
    const auto inside = object.Enter();
    lock.unlock();
    return inside ? body(object) : TALVO_INVALID_ARGUMENT;
  }

  // Lets go of the object, which ends with that.
  int Remove(const Handle* handle) {
    std::unique_lock lock(mutex_);
    const auto removed = objects_.extract(reinterpret_cast<std::uintptr_t>(handle));
    lock.unlock();
    return removed ? TALVO_OK : TALVO_INVALID_ARGUMENT;
  }

 private:
  std::mutex mutex_;
  std::unordered_map<std::uintptr_t, std::shared_ptr<Object>> objects_;
};

}  // namespace talvo::c_api
