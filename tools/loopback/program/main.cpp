// talvo_loopback: plays the services around the SDK for a demo or a host program under development.
//
//   $ talvo_loopback
//   {"port":40123,"services":"/tmp/talvo-x8Kq2v/services.json"}
//
// That line is all it prints. Start the host program with TALVO_SERVICES set to the path, and log in with any
// API key. The server ends with its standard input, so that it never outlives the program that started it
// through a pipe, and at SIGINT, SIGTERM and SIGHUP.
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <array>
#include <cstdio>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

#include "loopback/demo_account.h"

namespace {

// Signals are read like input. They must be blocked before the first thread starts, which then does so too.
int take_signals() {
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  return signalfd(-1, &signals, SFD_CLOEXEC);
}

void wait_for_end(int signals) {
  std::array<pollfd, 2> sources{{{STDIN_FILENO, POLLIN, 0}, {signals, POLLIN, 0}}};
  std::array<char, 4096> ignored;
  do {
    poll(sources.data(), sources.size(), -1);
  } while (sources[1].revents == 0 && read(STDIN_FILENO, ignored.data(), ignored.size()) > 0);
}

}  // namespace

int main() {
  const int signals = take_signals();
  loopback::Server server;
  loopback::DemoAccount().serve(server);

  const nlohmann::json where = {{"port", server.port()}, {"services", server.services_file()}};
  fmt::print("{}\n", where.dump());
  std::fflush(stdout);
  wait_for_end(signals);
}
