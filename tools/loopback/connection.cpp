// Reads requests, and writes replies as well or badly as the test wants them.
#include "loopback/connection.h"

#include <sys/socket.h>

#include <algorithm>
#include <asio/buffer.hpp>
#include <asio/read.hpp>
#include <asio/read_until.hpp>
#include <asio/write.hpp>
#include <cstdio>
#include <sstream>

#include <fmt/format.h>

namespace loopback {
namespace {

// Turns a whole body into the part that a Range header asks for. Only one range with a first byte is
// understood, the form in which downloads are resumed.
void cut_to_range(const std::string& range, Reply& reply) {
  std::size_t first = 0;
  std::size_t last = 0;
  const int numbers = std::sscanf(range.c_str(), "bytes=%zu-%zu", &first, &last);
  // Without a number after "bytes=", as in "items=0-5", the reply stays whole with its status 200.
  if (numbers < 1) return;
  const std::size_t size = reply.body.size();
  // This also catches an empty body, for which size - 1 below would wrap around.
  if (first >= size) {
    reply.status = 416;
    reply.headers.emplace_back("Content-Range", fmt::format("bytes */{}", size));
    reply.body.clear();
    return;
  }
  // Of 10 bytes, "bytes=4-" and "bytes=4-99" both end at 9: the reply says "bytes 4-9/10" and
  // carries 9 - 4 + 1 = 6 bytes.
  last = numbers == 2 ? std::min(last, size - 1) : size - 1;
  reply.status = 206;
  reply.headers.emplace_back("Content-Range", fmt::format("bytes {}-{}/{}", first, last, size));
  reply.body = reply.body.substr(first, last - first + 1);
}

// Adds only what the test has not set itself, so a deliberately wrong length goes out as it is. It
// must run after cut_to_range(), because the length is that of the part.
void complete_headers(Reply& reply) {
  if (!find_header(reply.headers, "Content-Type"))
    reply.headers.emplace_back("Content-Type", "application/json");
  if (reply.endless) reply.headers.emplace_back("Transfer-Encoding", "chunked");
  if (!find_header(reply.headers, "Transfer-Encoding") && !find_header(reply.headers, "Content-Length")) {
    reply.headers.emplace_back("Content-Length", std::to_string(reply.body.size()));
  }
}

std::string head(const Reply& reply) {
  // The space before the line end belongs to the format even though the reason phrase after it is
  // empty.
  std::string text = fmt::format("HTTP/1.1 {} \r\n", reply.status);
  for (const auto& [name, value] : reply.headers) text += fmt::format("{}: {}\r\n", name, value);
  return text + "\r\n";
}

// The size is hexadecimal: 26 bytes are announced as "1a". With no bytes this gives "0" and an
// empty line, which ends a chunked body.
std::string chunk(std::string_view bytes) {
  return fmt::format("{:x}\r\n{}\r\n", bytes.size(), bytes);
}

}  // namespace

Connection::Connection(asio::ip::tcp::socket socket) : socket_(std::move(socket)) {
  // A client that is already gone must not make the constructor throw, so the error is dropped
  // here.
  std::error_code client_has_left;
  socket_.set_option(asio::ip::tcp::no_delay(true), client_has_left);  // head and body are written apart
}

Request Connection::read() {
  Request request;
  std::istringstream(read_line()) >> request.method >> request.target;
  for (std::string line = read_line(); !line.empty(); line = read_line()) {
    const std::size_t colon = line.find(':');
    // A header with nothing but blanks after the colon gets an empty value: the search finds
    // nothing, and the line's size takes the place of npos.
    const std::size_t value = std::min(line.find_first_not_of(" \t", colon + 1), line.size());
    request.headers.emplace_back(line.substr(0, colon), line.substr(value));
  }

  // This has to go out before the body is read, because such a client may hold the body back until
  // it comes.
  if (request.header("Expect")) send("HTTP/1.1 100 Continue\r\n\r\n");
  if (request.header("Transfer-Encoding")) {
    request.body = read_chunks();
  } else if (const auto length = request.header("Content-Length")) {
    request.body = read_bytes(std::stoul(*length));
  }
  return request;
}

bool Connection::write(const Request& request, Reply reply, const std::stop_token& stop) {
  // Nobody else can reach this temporary gate, so it serves as a pause that a stop can cut short.
  Gate().wait(stop, reply.delay);
  // With hold_after set, the wait comes in the middle of the body instead, in send_body().
  if (reply.hold && !reply.hold_after) reply.hold->wait(stop);
  if (reply.status == 0) return false;

  const auto range = request.header("Range");
  // An error that the test asked for is never turned into a partial reply.
  if (range && reply.ranges && reply.status == 200) cut_to_range(*range, reply);
  complete_headers(reply);
  send(head(reply));
  send_body(reply, stop);
  // After a cut the client can't tell where a next reply would begin, so the connection can't be
  // used again.
  return !reply.cut_after;
}

void Connection::send_body(const Reply& reply, const std::stop_token& stop) {
  const bool chunked = find_header(reply.headers, "Transfer-Encoding").has_value();
  const auto send_part = [&](std::string_view part) {
    // An empty part is skipped, since as a chunk it would end the body too early.
    if (!part.empty()) send(chunked ? chunk(part) : std::string(part));
  };

  const std::string_view body =
      std::string_view(reply.body).substr(0, reply.cut_after.value_or(std::string::npos));
  // With 10 bytes and hold_after 4, four bytes go out, then comes the wait, then the other six.
  // The cut is made first, so the hold can't lie beyond it.
  const std::size_t before = std::min(reply.hold_after.value_or(0), body.size());
  send_part(body.substr(0, before));
  if (reply.hold && reply.hold_after) reply.hold->wait(stop);
  send_part(body.substr(before));
  while (reply.endless && !body.empty()) send_part(body);
  // After a cut the last chunk is left out, so that the client can see that the body is
  // incomplete.
  if (chunked && !reply.cut_after) send(chunk(""));
}

// The socket's number stays taken until the connection is destroyed, so that no other thread can hit a
// stranger's.
void Connection::hang_up() {
  ::shutdown(socket_.native_handle(), SHUT_RDWR);
}

std::string Connection::read_line() {
  // The read may bring in more than the line. The size counts only up to the line end, and the
  // rest stays in received_ for the next call.
  const std::size_t size = asio::read_until(socket_, asio::dynamic_buffer(received_), "\r\n");
  std::string line = read_bytes(size);
  line.resize(size - 2);
  return line;
}

std::string Connection::read_bytes(std::size_t count) {
  if (received_.size() < count) {
    // Asks only for what is missing: with 3 of 10 bytes already there, it waits for 7. Asking for
    // all 10 could block for ever.
    asio::read(socket_, asio::dynamic_buffer(received_), asio::transfer_exactly(count - received_.size()));
  }
  std::string bytes = received_.substr(0, count);
  received_.erase(0, count);
  return bytes;
}

std::string Connection::read_chunks() {
  std::string body;
  // The number ends at the first character that is no hexadecimal digit, so "1a;name=x" gives 26
  // and the extension is ignored.
  while (const std::size_t size = std::stoul(read_line(), nullptr, 16)) {
    body += read_bytes(size);
    // Each chunk's bytes are followed by a line end that is not counted in its size.
    read_line();
  }
  // Takes trailers and the empty line after them out of the buffer, or the next request would seem
  // to begin with them.
  while (!read_line().empty()) {
  }
  return body;
}

void Connection::send(std::string_view bytes) {
  asio::write(socket_, asio::buffer(bytes));
}

}  // namespace loopback
