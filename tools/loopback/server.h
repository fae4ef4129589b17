// An HTTP server on 127.0.0.1 that plays the services around the SDK: it answers from a script and keeps
// every request for the test to look at.
//
//   using namespace loopback;
//   Server server;
//   server.on("POST /oauth2/token", Reply{.body = R"({"access_token":"..."})"});
//   client.log_in(server.url());
//   EXPECT_EQ(server.wait_for("POST /oauth2/token").header("Accept"), "application/json");
//
// Requests are named by their line, "GET /things?page=2". In a pattern "*" stands for any text, and a
// pattern without a query fits whatever the query is. The newest pattern that fits a request answers it;
// a request that none fits gets 404. Of several replies each is given once, and the last one for good:
//
//   server.on("POST /events", Reply{.status = 429, .headers = {{"Retry-After", "7"}}}, Reply{});
//   server.on("GET /model.hdf5", Reply{.body = model, .cut_after = 1000}, Reply{.body = model});
//   server.on("GET /old", Reply{.status = 302, .headers = {{"Location", other_server.url("/new")}}});
//   server.on("GET /echo", [](const Request& request) { return Reply{.body = request.target}; });
//   server.on("GET /dead", Reply{.hold = Gate()});  // takes the request and never answers
//
// To act while a request is under way, hold its reply back:
//
//   Gate gate;
//   server.on("GET /slow", Reply{.hold = gate});
//   ...
//   server.wait_for("GET /slow");
//   client.log_out();
//   gate.open();
//
// To send a whole SDK here, name the server in the environment before the SDK is created:
//
//   setenv("TALVO_SERVICES", server.services_file().c_str(), 1);
#pragma once

#include <chrono>
#include <concepts>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "loopback/messages.h"

namespace loopback {

class Server {
 public:
  // Computes a reply, on the thread of the request's connection. An exception becomes a 500 with its text.
  using Handler = std::function<Reply(const Request&)>;

  Server();
  ~Server();  // ends at once, also while clients wait for replies
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  int port() const;
  // "http://127.0.0.1:PORT" and the path
  std::string url(std::string_view path = "") const;
  // A file that names this server for every service of the SDK. It lives as long as the server.
  const std::filesystem::path& services_file() const;

  template <std::convertible_to<Handler>... Replies>
  void on(std::string_view pattern, Replies... replies) {
    static_assert(sizeof...(replies) > 0);
    add_rule(pattern, {Handler(std::move(replies))...});
  }

  // The requests so far that fit, whole or as their lines, in the order in which they arrived.
  std::vector<Request> requests(std::string_view pattern = "*") const;
  std::vector<std::string> lines(std::string_view pattern = "*") const;

  // Waits for the nth request that fits, counted from the server's start. Throws when it doesn't come in
  // time; the text lists what came instead.
  Request wait_for(std::string_view pattern, std::size_t nth = 1,
                   std::chrono::milliseconds timeout = std::chrono::seconds(30)) const;

 private:
  void add_rule(std::string_view pattern, std::vector<Handler> replies);

  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace loopback
