// See onnx_runtime_use.h.
#include "runtime/onnx_runtime_use.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <stdexcept>
#include <thread>

#include <pthread.h>

namespace talvo::nn {
namespace {

using namespace std::chrono_literals;

// A large network takes seconds to load, but one that never returns must not keep the host from exiting.
constexpr auto kLongestWait = 5s;

std::atomic<int> uses = 0;
std::atomic<bool> exiting = false;

// A child process has none of the threads whose uses were counted.
void ForgetUses() {
  uses = 0;
}

// Runs more than once at an exit, all with the same deadline.
void EndUses() {
  exiting = true;
  static const auto deadline = std::chrono::steady_clock::now() + kLongestWait;
  while (uses > 0 && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(1ms);
}

}  // namespace

OnnxRuntimeUse::OnnxRuntimeUse() {
  [[maybe_unused]] static const bool installed =
      std::atexit(EndUses) == 0 && pthread_atfork(nullptr, nullptr, ForgetUses) == 0;
  ++uses;  // before the look at `exiting`, or the handler could miss it
  if (!exiting) return;
  --uses;
  throw std::runtime_error("the process is exiting");
}

OnnxRuntimeUse::~OnnxRuntimeUse() {
  // ONNX Runtime adds handlers until its first session is made. Ours has to come before those as well.
  [[maybe_unused]] static const int installed_again = std::atexit(EndUses);
  --uses;
}

}  // namespace talvo::nn
