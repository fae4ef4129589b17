// The event loop of the engine half: functions from any thread run one after the other on the thread that
// calls Run().
//
//   Dispatcher dispatcher;
//   std::thread thread([&] { dispatcher.Run(); });
//   dispatcher.Post([] { /* runs on `thread` */ });
//   dispatcher.Stop();
//   thread.join();
//
// Functions handed over before Run() wait for it. The loop ends with Stop(): functions that have not begun
// by then are dropped, with all they hold, and so is everything that comes later. A function that throws is
// logged, and the loop goes on.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

namespace talvo {

class Dispatcher {
 public:
  using Function = std::function<void()>;

  Dispatcher();
  // Stops the loop. One of the loop's own functions may do it; Run() then returns after that function.
  // Anyone else joins the loop's thread first.
  ~Dispatcher();
  Dispatcher(const Dispatcher&) = delete;
  Dispatcher& operator=(const Dispatcher&) = delete;

  // Runs the loop on the calling thread until it ends.
  void Run();
  // Any thread may call it, the loop's own too. A function that is running is not waited for.
  void Stop();
  bool OnLoopThread() const;

  // Runs the function later, also when called on the loop's thread.
  void Post(Function function);
  // Runs the function at once when called on the loop's thread, as a part of the running one, and later
  // otherwise.
  void Dispatch(const Function& function);
  // The same, but returns when the function has ended: true when it ran to its end, false when it threw or
  // was dropped. The caller must hold no lock that the loop's functions take.
  bool DispatchWait(const Function& function);
  void DispatchAfter(std::chrono::milliseconds delay, Function function);

 private:
  struct Loop;
  std::shared_ptr<Loop> loop_;
};

}  // namespace talvo
