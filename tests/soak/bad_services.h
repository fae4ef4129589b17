// Services on a bad day: most replies are a demo account's, the others come late or never, are errors, or are
// damaged on their way.
#pragma once

#include <array>
#include <chrono>
#include <mutex>
#include <random>
#include <string>

#include "loopback/demo_account.h"
#include "loopback/fetch.h"

namespace talvo::soak {

class BadServices {
 public:
  explicit BadServices(unsigned seed) : random_(seed) {
    loopback::DemoAccount account;
    account.settings["hbFrequencyInSeconds"] = 1;
    account.serve(good_);
  }

  loopback::Reply operator()(const loopback::Request& request) {
    loopback::Reply reply = Ask(request);
    switch (Below(40)) {
      case 0:
        reply.status = std::array{400, 401, 403, 404, 409, 429, 500, 503}[Below(8)];
        break;
      case 1:
        return {.status = static_cast<int>(Below(2)) * 502, .body = "<html>Bad gateway</html>"};
      case 2:
        reply.delay = std::chrono::milliseconds(Below(500));
        break;
      case 3:
        if (Below(20) == 0) reply.hold = loopback::Gate();  // for ever
        break;
      case 4:
        reply.cut_after = Below(reply.body.size() + 1);
        break;
      case 5:
        for (std::size_t i = 0; i < reply.body.size(); i += 100)
          reply.body[Below(reply.body.size())] = static_cast<char>(Below(256));
        break;
      case 6:
        reply.body = std::string(100'000, "[{\""[Below(3)]);
        break;
    }
    return reply;
  }

 private:
  loopback::Reply Ask(const loopback::Request& request) const {
    loopback::Call call{.method = request.method, .body = request.body};
    for (const auto& [name, value] : request.headers) {
      if (name == "Authorization" || name == "Content-Type") call.headers.push_back(name + ": " + value);
    }
    const loopback::Answer answer = loopback::fetch(good_.url(request.target), call);
    return {.status = static_cast<int>(answer.status), .body = answer.body};
  }

  std::size_t Below(std::size_t end) {
    const std::lock_guard lock(mutex_);
    return random_() % end;
  }

  loopback::Server good_;
  std::mutex mutex_;
  std::minstd_rand random_;
};

}  // namespace talvo::soak
