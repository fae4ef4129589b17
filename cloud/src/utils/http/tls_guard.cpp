// The exit handler, and the count of the guards that it waits for.
#include "utils/http/tls_guard.h"

#include <openssl/crypto.h>
#include <pthread.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

namespace talvo_sdk::http {
namespace {

using namespace std::chrono_literals;

// A transfer ends at once, unless its receiver is pausing, or a busy machine takes long to read the certificates.
// That must not keep the host from exiting.
constexpr auto kLongestWait = 5s;

std::atomic<int> guards = 0;
std::atomic<bool> exiting = false;

void end_transfers() {
  exiting = true;
  const auto deadline = std::chrono::steady_clock::now() + kLongestWait;
  while (guards > 0 && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(1ms);
}

// A child process has none of the threads whose transfers were counted.
void forget_transfers() {
  guards = 0;
}

}  // namespace

void TlsGuard::install() {
  std::atexit(end_transfers);
  pthread_atfork(nullptr, nullptr, forget_transfers);
}

TlsGuard::TlsGuard(bool is_needed) : is_needed_(is_needed) {
  if (!is_needed) return;
  ++guards;  // before the look at `exiting`, or the handler could miss it
  is_in_time_ = !exiting;
}

// What OpenSSL keeps for a thread is freed when the thread ends. That could be beside its exit handler, or after it.
TlsGuard::~TlsGuard() {
  if (!is_needed_) return;
  if (is_in_time_ && exiting) OPENSSL_thread_stop();
  --guards;
}

bool TlsGuard::has_to_end() const {
  return is_needed_ && exiting;
}

}  // namespace talvo_sdk::http
