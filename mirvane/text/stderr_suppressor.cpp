// See stderr_suppressor.h.
#include "text/stderr_suppressor.h"

#include <fcntl.h>
#include <unistd.h>

#include <mutex>

namespace talvo::nn {
namespace {

std::mutex mutex;  // guards what follows
int alive = 0;
int real_stderr = -1;  // a duplicate, while standard error is redirected

}  // namespace

StderrSuppressor::StderrSuppressor() {
  const std::lock_guard lock(mutex);
  if (alive++ > 0) return;
  // First of all: if standard error is closed, whatever is opened next takes its number.
  real_stderr = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 0);
  if (real_stderr < 0) return;
  const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC);
  if (nowhere < 0) return;
  dup2(nowhere, STDERR_FILENO);
  close(nowhere);
}

StderrSuppressor::~StderrSuppressor() {
  const std::lock_guard lock(mutex);
  if (--alive > 0 || real_stderr < 0) return;
  dup2(real_stderr, STDERR_FILENO);
  close(real_stderr);
  real_stderr = -1;
}

}  // namespace talvo::nn
