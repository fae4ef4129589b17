// HTTP/1.1 on one accepted connection, as literally as it comes: header lines keep order and spelling,
// bodies their bytes. The usual server libraries sort the one, take the other apart and answer ranges on
// their own account, and a client must be tested against servers that misbehave.
#pragma once

#include <asio/ip/tcp.hpp>
#include <stop_token>
#include <string>
#include <string_view>

#include "loopback/messages.h"

namespace loopback {

class Connection {
 public:
  explicit Connection(asio::ip::tcp::socket socket);

  // The next request. Throws when the client leaves or sends something else.
  Request read();

  // Answers a request and tells whether the connection stays open. Ends early by an exception when the
  // client leaves; a stop ends the reply's waits.
  bool write(const Request& request, Reply reply, const std::stop_token& stop);

  // Ends the connection, and with it a read or write under way on another thread.
  void hang_up();

 private:
  std::string read_line();
  std::string read_bytes(std::size_t count);
  std::string read_chunks();
  void send(std::string_view bytes);
  void send_body(const Reply& reply, const std::stop_token& stop);

  asio::ip::tcp::socket socket_;
  std::string received_;  // bytes that came in and were not asked for yet
};

}  // namespace loopback
