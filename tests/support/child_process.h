// A program that a test starts and talks to, line by line:
//
//   support::ChildProcess program({"/bin/cat"}, directory / "errors.txt");
//   EXPECT_EQ(program.ask("hello"), "hello");
//   program.kill();
//
// It has the test's environment, and is killed at the end of the scope if it still runs.
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <filesystem>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

namespace support {

class ChildProcess {
 public:
  // Its standard error is appended to the file.
  ChildProcess(std::vector<std::string> command, const std::filesystem::path& errors) {
    std::array<int, 2> ends{};
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0)
      throw std::system_error(errno, std::generic_category(), "socketpair");
    socket_ = ends[0];
    const timeval patience{.tv_sec = 60};
    setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, ends[1], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, errors.c_str(), O_WRONLY | O_CREAT | O_APPEND,
                                     0600);
    std::vector<char*> arguments(command.size() + 1);
    for (std::size_t i = 0; i < command.size(); ++i) arguments[i] = command[i].data();
    const int error = posix_spawn(&process_, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    close(ends[1]);
    if (error == 0) return;
    close(socket_);
    throw std::system_error(error, std::generic_category(), command[0]);
  }
  ~ChildProcess() {
    if (process_ != 0) kill();
    close(socket_);
  }
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;

  // The next line of its output; what there is of it when the program has ended, or is silent for a minute.
  std::string read_line() const {
    std::string line;
    for (char next = 0; read(socket_, &next, 1) == 1 && next != '\n';) line += next;
    return line;
  }

  std::string ask(const std::string& question) const {
    const std::string line = question + '\n';
    send(socket_, line.data(), line.size(), MSG_NOSIGNAL);
    return read_line();
  }

  // These two give the status of waitpid(), which is 0 after a good end.
  int wait() {
    int status = -1;
    waitpid(std::exchange(process_, 0), &status, 0);
    return status;
  }
  int kill() {
    ::kill(process_, SIGKILL);
    return wait();
  }

 private:
  pid_t process_ = 0;
  int socket_ = -1;
};

}  // namespace support
