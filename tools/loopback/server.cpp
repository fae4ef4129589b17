// One thread accepts connections, and each connection has a thread of its own.
#include "loopback/server.h"

#include <fnmatch.h>
#include <sys/socket.h>

#include <algorithm>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <atomic>
#include <fstream>
#include <list>
#include <stdexcept>
#include <thread>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

#include "loopback/connection.h"
#include "support/temporary_directory.h"

namespace loopback {
namespace {

using asio::ip::tcp;

bool fits(std::string_view pattern, const Request& request) {
  const std::string line = request.line();
  const std::string wanted(pattern);
  return fnmatch(wanted.c_str(), line.c_str(), FNM_NOESCAPE) == 0 ||
         fnmatch(wanted.c_str(), line.substr(0, line.find('?')).c_str(), FNM_NOESCAPE) == 0;
}

struct Rule {
  std::string pattern;
  std::vector<Server::Handler> replies;
  std::size_t used = 0;
};

struct Client {
  explicit Client(tcp::socket socket) : connection(std::move(socket)) {}

  Connection connection;
  std::atomic<bool> is_gone = false;
  std::jthread thread;
};

}  // namespace

struct Server::Impl {
  ~Impl();

  void accept(const std::stop_token& ending);
  void serve(Client& client);
  Handler record(const Request& request);
  std::vector<Request> fitting(std::string_view pattern) const;  // with the mutex held

  const support::TemporaryDirectory directory;
  std::filesystem::path services_file = directory.path() / "services.json";

  mutable std::mutex mutex;
  mutable std::condition_variable arrived;
  std::vector<Request> requests;
  std::list<Rule> rules;  // the newest first

  asio::io_context context;
  tcp::acceptor acceptor{context, tcp::endpoint(asio::ip::address_v4::loopback(), 0)};
  std::stop_source stop;
  std::list<Client> clients;  // belongs to the accepting thread while that runs
  std::jthread accepting{[this](const std::stop_token& ending) { accept(ending); }};
};

// Hanging up comes before the stop, so that no reply that was held back slips out.
Server::Impl::~Impl() {
  accepting.request_stop();
  ::shutdown(acceptor.native_handle(), SHUT_RDWR);
  accepting.join();
  for (Client& client : clients) client.connection.hang_up();
  stop.request_stop();
}

void Server::Impl::accept(const std::stop_token& ending) {
  while (true) {
    std::error_code error;
    tcp::socket socket = acceptor.accept(error);
    if (ending.stop_requested()) return;
    if (error) throw std::system_error(error, "loopback: accept");
    clients.remove_if([](const Client& client) { return client.is_gone.load(); });
    Client& client = clients.emplace_back(std::move(socket));
    client.thread = std::jthread([this, &client] { serve(client); });
  }
}

void Server::Impl::serve(Client& client) {
  try {
    for (bool open = true; open;) {
      const Request request = client.connection.read();
      const Handler handler = record(request);
      Reply reply;
      try {
        reply = handler(request);
      } catch (const std::exception& error) {
        reply = {.status = 500, .body = error.what()};
      }
      open = client.connection.write(request, std::move(reply), stop.get_token());
    }
  } catch (const std::exception&) {
    // The client has left, or the server ends.
  }
  client.connection.hang_up();
  client.is_gone = true;
}

// Recording and choosing are one step: the nth request gets the nth reply.
Server::Handler Server::Impl::record(const Request& request) {
  const std::lock_guard lock(mutex);
  requests.push_back(request);
  arrived.notify_all();
  for (Rule& rule : rules) {
    if (fits(rule.pattern, request)) return rule.replies[std::min(rule.used++, rule.replies.size() - 1)];
  }
  return Reply{.status = 404, .body = "loopback: no reply for " + request.line()};
}

std::vector<Request> Server::Impl::fitting(std::string_view pattern) const {
  std::vector<Request> found;
  std::ranges::copy_if(requests, std::back_inserter(found),
                       [&](const Request& request) { return fits(pattern, request); });
  return found;
}

Server::Server() : impl_(std::make_unique<Impl>()) {
  nlohmann::json services;
  for (const char* service :
       {"account", "identity", "events", "transcripts", "dashboard", "legacy", "config"}) {
    services[service] = url();
  }
  std::ofstream(impl_->services_file) << services;
  // The program that reads it may run as another user.
  std::filesystem::permissions(impl_->directory.path(), std::filesystem::perms(0755));
  std::filesystem::permissions(impl_->services_file, std::filesystem::perms(0644));
}

Server::~Server() = default;

int Server::port() const {
  return impl_->acceptor.local_endpoint().port();
}

std::string Server::url(std::string_view path) const {
  return fmt::format("http://127.0.0.1:{}{}", port(), path);
}

const std::filesystem::path& Server::services_file() const {
  return impl_->services_file;
}

void Server::add_rule(std::string_view pattern, std::vector<Handler> replies) {
  const std::lock_guard lock(impl_->mutex);
  impl_->rules.push_front({std::string(pattern), std::move(replies)});
}

std::vector<Request> Server::requests(std::string_view pattern) const {
  const std::lock_guard lock(impl_->mutex);
  return impl_->fitting(pattern);
}

std::vector<std::string> Server::lines(std::string_view pattern) const {
  std::vector<std::string> lines;
  for (const Request& request : requests(pattern)) lines.push_back(request.line());
  return lines;
}

Request Server::wait_for(std::string_view pattern, std::size_t nth, std::chrono::milliseconds timeout) const {
  std::unique_lock lock(impl_->mutex);
  std::vector<Request> found;
  const bool came = impl_->arrived.wait_for(lock, timeout, [&] {
    found = impl_->fitting(pattern);
    return found.size() >= nth;
  });
  if (came) return found[nth - 1];
  lock.unlock();
  throw std::runtime_error(
      fmt::format("loopback: request {} of '{}' did not come. These came: {}", nth, pattern, lines()));
}

}  // namespace loopback
