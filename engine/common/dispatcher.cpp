// The loop is asio's; what is added here is its end.
#include "common/dispatcher.h"

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <asio/steady_timer.hpp>
#include <atomic>
#include <exception>
#include <future>
#include <mutex>
#include <thread>
#include <typeinfo>
#include <utility>

#include "common/log.h"

namespace talvo {
namespace {

struct Queue {
  asio::io_context context;
  asio::executor_work_guard<asio::io_context::executor_type> work = asio::make_work_guard(context);
};

// True when the function ran to its end. The log gets the kind of an exception, not its text, which may quote
// what was said on a call.
bool RunLogged(const Dispatcher::Function& function) {
  try {
    function();
    return true;
  } catch (const std::exception& error) {
    Log().error("Dispatcher: a function threw {}", typeid(error).name());
  } catch (...) {
    Log().error("Dispatcher: a function threw an unknown exception");
  }
  return false;
}

}  // namespace

// Destroying the queue drops the functions in it. Their destructors may call the dispatcher again, so that
// never happens under the mutex, and the pointer is null by then.
struct Dispatcher::Loop {
  std::mutex mutex;                                          // guards the pointer
  std::unique_ptr<Queue> queue = std::make_unique<Queue>();  // null once the loop has ended
  std::atomic<std::thread::id> thread;                       // the one inside Run()
};

Dispatcher::Dispatcher() : loop_(std::make_shared<Loop>()) {}

Dispatcher::~Dispatcher() {
  Stop();
}

void Dispatcher::Run() {
  const std::shared_ptr<Loop> loop = loop_;  // a function may destroy the dispatcher
  Queue* queue;
  {
    std::scoped_lock lock(loop->mutex);
    queue = loop->queue.get();
    if (!queue) return;
    loop->thread = std::this_thread::get_id();
  }
  queue->context.run();
  std::unique_ptr<Queue> dropped;
  std::scoped_lock lock(loop->mutex);
  loop->thread = std::thread::id();
  dropped = std::move(loop->queue);
}

void Dispatcher::Stop() {
  std::unique_ptr<Queue> dropped;
  std::scoped_lock lock(loop_->mutex);
  if (!loop_->queue) return;
  loop_->queue->context.stop();
  const bool running = loop_->thread.load() != std::thread::id();
  if (!running) dropped = std::move(loop_->queue);
}

bool Dispatcher::OnLoopThread() const {
  return loop_->thread.load() == std::this_thread::get_id();
}

void Dispatcher::Post(Function function) {
  std::scoped_lock lock(loop_->mutex);
  if (!loop_->queue) return;
  asio::post(loop_->queue->context, [function = std::move(function)] { RunLogged(function); });
}

void Dispatcher::Dispatch(const Function& function) {
  if (OnLoopThread()) {
    RunLogged(function);
  } else {
    Post(function);
  }
}

bool Dispatcher::DispatchWait(const Function& function) {
  if (OnLoopThread()) return RunLogged(function);
  auto done = std::make_shared<std::promise<bool>>();
  std::future<bool> result = done->get_future();
  Post([&function, done = std::move(done)] { done->set_value(RunLogged(function)); });
  try {
    return result.get();
  } catch (const std::future_error&) {  // dropped, and the promise with it
    return false;
  }
}

void Dispatcher::DispatchAfter(std::chrono::milliseconds delay, Function function) {
  std::scoped_lock lock(loop_->mutex);
  if (!loop_->queue) return;
  auto timer = std::make_unique<asio::steady_timer>(loop_->queue->context, delay);
  asio::steady_timer& waiting = *timer;
  waiting.async_wait(
      [timer = std::move(timer), function = std::move(function)](const std::error_code& error) {
        if (!error) RunLogged(function);
      });
}

}  // namespace talvo
