// talvo_loopback as another program starts it: through a pipe, and it ends at a signal or, when asked to, with that
// pipe.
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include "loopback/fetch.h"
#include "support/another_user.h"

namespace {

std::string read_line(int input) {
  std::string line;
  for (char c = 0; read(input, &c, 1) == 1 && c != '\n';) line += c;
  return line;
}

class LoopbackProgram : public testing::TestWithParam<bool> {};

TEST_P(LoopbackProgram, ServesUntilItsStarterEndsIt) {
  const bool by_signal = GetParam();
  int ends[2];  // ours, and the program's standard input, output and error
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
  const pid_t program = fork();
  if (program == 0) {
    dup2(ends[1], STDIN_FILENO);
    dup2(ends[1], STDOUT_FILENO);
    dup2(ends[1], STDERR_FILENO);
    execl(TALVO_LOOPBACK, TALVO_LOOPBACK, "--events", by_signal ? nullptr : "--until-end-of-input", nullptr);
    _exit(127);
  }
  close(ends[1]);
  if (by_signal) shutdown(ends[0], SHUT_WR);  // as in a script that starts it in the background

  const nlohmann::json where = nlohmann::json::parse(read_line(ends[0]));
  const std::filesystem::path services = where.at("services").get<std::string>();
  const std::string url = "http://127.0.0.1:" + std::to_string(where.at("port").get<int>());
  {
    std::optional<support::AnotherUser> softphone;
    if (support::AnotherUser::possible()) softphone.emplace();
    EXPECT_EQ(nlohmann::json::parse(std::ifstream(services)).at("account"), url);
  }
  EXPECT_EQ(loopback::fetch(url + "/v2/track", {.method = "POST", .body = "{}"}).status, 200);
  EXPECT_EQ(read_line(ends[0]), "/v2/track {}");

  EXPECT_EQ(loopback::fetch(url + "/models/OB-NC1.1.ONNX.hdf5").body.substr(1, 3), "HDF");
  const auto log_in = [&](const char* path, const char* body) {
    return loopback::fetch(url + path, {.method = "POST", .body = body}).status;
  };
  EXPECT_EQ(log_in("/api/v1/app/endpoint/authenticate", R"({"groupId":"OLD"})"), 404);
  EXPECT_EQ(log_in("/api/agents/authenticate", R"({"licenseKey":"OLD-7"})"), 200);

  if (by_signal) {
    for (int i = 0; i < 20; ++i) EXPECT_EQ(loopback::fetch(url).status, 404);
    kill(program, SIGTERM);
  } else {
    close(ends[0]);
  }
  int status = -1;
  EXPECT_EQ(waitpid(program, &status, 0), program);
  EXPECT_EQ(status, 0);
  EXPECT_FALSE(std::filesystem::exists(services));
  if (by_signal) close(ends[0]);
}

INSTANTIATE_TEST_SUITE_P(, LoopbackProgram, testing::Values(false, true),
                         [](const auto& by) { return by.param ? "BySignal" : "ByEndOfInput"; });

}  // namespace
