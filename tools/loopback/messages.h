// What passes over a loopback connection: the requests that the server records and the replies that a
// test scripts.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace loopback {

using Headers = std::vector<std::pair<std::string, std::string>>;

// The value of the first header line of this name, whatever its spelling.
std::optional<std::string> find_header(const Headers& headers, std::string_view name);

struct Request {
  std::string method;
  std::string target;  // path and query as sent, nothing decoded; a whole URL when sent as to a proxy
  Headers headers;     // every line in its order, names spelt as sent
  std::string body;    // as sent, without the framing of a chunked body

  // "GET /things?page=2"
  std::string line() const { return method + " " + target; }

  std::optional<std::string> header(std::string_view name) const { return find_header(headers, name); }
};

// Holds back replies until it is opened. Copies are the same gate: give one to a reply, keep one to open.
class Gate {
 public:
  void open();

  // Returns once the gate is open, the stop is requested or the time is over.
  void wait(std::stop_token stop, std::chrono::milliseconds at_most = std::chrono::hours(24)) const;

 private:
  struct State {
    std::mutex mutex;
    std::condition_variable_any opened;
    bool is_open = false;
  };
  std::shared_ptr<State> state_ = std::make_shared<State>();
};

// What a service answers. Left as it is: an empty 200 at once. The status line never has a reason phrase.
struct Reply {
  int status = 200;  // 0: hangs up without an answer
  // Content-Length is added unless given here (then also when it is wrong), and so is a Content-Type of
  // application/json. With "Transfer-Encoding: chunked" the body goes out in a chunk, its length untold.
  Headers headers;
  std::string body;

  std::chrono::milliseconds delay{0};  // before the answer begins
  std::optional<Gate> hold;  // no answer before the gate opens; with Gate(), which nobody opens, never
  std::optional<std::size_t> hold_after;  // with hold: head and this many bytes of the body go out before
  std::optional<std::size_t> cut_after;   // hangs up after this many bytes of the body
  bool endless = false;                   // repeats the body in chunks until the client leaves
  bool ranges = true;                     // answers a Range header with 206 or 416, as file servers do

  // So a reply can stand wherever a function may compute one.
  Reply operator()(const Request&) const { return *this; }
};

}  // namespace loopback
