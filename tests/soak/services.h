// The services around the SDK, in a process of their own, so that the figures of this process are the host's
// and the SDK's alone. Start them before the first thread:
//
//   const Services services([](loopback::Server& server) { loopback::DemoAccount().serve(server); });
//   const auto sdk = talvo::CreateTalvoSdk(params);
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <string>
#include <system_error>

#include "loopback/server.h"

namespace talvo::soak {

class Services {
 public:
  explicit Services(const std::function<void(loopback::Server&)>& set_up) {
    std::array<int, 2> to_child{}, from_child{};
    if (pipe(to_child.data()) != 0 || pipe(from_child.data()) != 0 || (process_ = fork()) < 0)
      throw std::system_error(errno, std::generic_category(), "can't start the services");
    if (process_ == 0) {
      close(to_child[1]);
      Serve(set_up, to_child[0], from_child[1]);
      _exit(0);
    }
    close(to_child[0]);
    close(from_child[1]);
    end_ = to_child[1];
    std::string file(4096, '\0');
    file.resize(
        static_cast<std::size_t>(std::max<ssize_t>(read(from_child[0], file.data(), file.size()), 0)));
    close(from_child[0]);
    setenv("TALVO_SERVICES", file.c_str(), 1);
  }
  ~Services() {
    close(end_);
    waitpid(process_, nullptr, 0);
  }
  Services(const Services&) = delete;
  Services& operator=(const Services&) = delete;

 private:
  // Until the other end of `input` is closed, at the latest by the end of the host.
  static void Serve(const std::function<void(loopback::Server&)>& set_up, int input, int output) {
    loopback::Server server;
    set_up(server);
    const std::string& file = server.services_file().native();
    char ignored = 0;
    if (write(output, file.data(), file.size()) > 0) (void)!read(input, &ignored, 1);
  }

  pid_t process_ = 0;
  int end_ = 0;
};

}  // namespace talvo::soak
