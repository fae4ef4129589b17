// Ends a task whose handle others can reach.
#pragma once

#include <mutex>

#include "utils/tasks/runtime.h"

namespace talvo_sdk::user {

// Takes the handle out of its place under the mutex, but waits without it: the task may need it to end.
inline void end_task(tasks::Task& handle, std::mutex& mutex) {
  std::unique_lock lock(mutex);
  tasks::Task task = std::move(handle);
  lock.unlock();
  task.request_stop();
  task.wait();
}

}  // namespace talvo_sdk::user
