// talvo_loopback: plays the services around the SDK for a demo or a host program under development.
//
//   $ talvo_loopback
//   {"port":40123,"services":"/tmp/talvo-x8Kq2v/services.json"}
//
// That line is all its output. Start the host program with TALVO_SERVICES set to the path, and log in with any
// API key, or with any group and user; only the older account service knows the group "OLD". Every user is
// offered the packaged noise suppressor for download, as "OB-NC1.1.ONNX.hdf5". The server ends at SIGINT,
// SIGTERM and SIGHUP.
//
//   --events               it prints path and body of each telemetry request to standard error
//   --until-end-of-input   it also ends with its standard input, and so never outlives a program that has
//                          started it through a pipe
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <optional>
#include <span>
#include <string_view>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

#include "loopback/demo_account.h"
#include "loopback/older_account.h"
#include "models/test_models.h"
#include "support/files.h"

namespace {

struct Options {
  bool events = false;
  bool until_end_of_input = false;
};

std::optional<Options> read_options(std::span<char*> arguments) {
  Options options;
  for (const std::string_view argument : arguments) {
    if (argument == "--events") {
      options.events = true;
    } else if (argument == "--until-end-of-input") {
      options.until_end_of_input = true;
    } else {
      fmt::print(stderr, "talvo_loopback: there is no option '{}'\n", argument);
      return std::nullopt;
    }
  }
  return options;
}

void serve_accounts(loopback::Server& server) {
  loopback::DemoAccount account;
  loopback::OlderAccount older(account.older_group);
  const loopback::ModelFile model{"OB-NC1.1.ONNX.hdf5",
                                  support::content_of(talvo::test::PackagedModels() + "/OB-NC1.0.ONNX.hdf5")};
  if (!model.content.empty()) {  // a program that has been copied elsewhere finds none
    account.settings["ncConfiguration"]["outboundModelVersion"] = "1.1";
    account.releases["1.1"] = model;
    older.models["ncOut"] = model;
  }
  account.serve(server);
  older.serve(server);
}

void print_events(loopback::Server& server) {
  for (const char* pattern :
       {"POST /api/v1/events/*", "POST /api/v1/calls/*/transcripts", "POST /v2/track"}) {
    server.on(pattern, [](const loopback::Request& request) {
      fmt::print(stderr, "{} {}\n", request.target, request.body);
      return loopback::Reply{};
    });
  }
}

// Signals are read like input. They must be blocked before the first thread starts, which then does so too.
int take_signals() {
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  return signalfd(-1, &signals, SFD_CLOEXEC);
}

// An input of -1 is none.
void wait_for_end(int input, int signals) {
  std::array<pollfd, 2> sources{{{input, POLLIN, 0}, {signals, POLLIN, 0}}};
  std::array<char, 4096> ignored;
  do {
    poll(sources.data(), sources.size(), -1);
  } while (sources[1].revents == 0 && (input < 0 || read(input, ignored.data(), ignored.size()) > 0));
}

}  // namespace

int main(int argc, char** argv) {
  const std::optional<Options> options = read_options({argv + 1, argv + argc});
  if (!options) return 2;
  const int signals = take_signals();
  loopback::Server server;
  serve_accounts(server);
  if (options->events) print_events(server);

  const nlohmann::json where = {{"port", server.port()}, {"services", server.services_file()}};
  fmt::print("{}\n", where.dump());
  std::fflush(stdout);
  wait_for_end(options->until_end_of_input ? STDIN_FILENO : -1, signals);
}
