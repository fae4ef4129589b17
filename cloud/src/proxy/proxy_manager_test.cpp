// Candidates that refuse, answer and hang.
#include "proxy/proxy_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fmt/format.h>

#include <thread>

#include "loopback/server.h"

namespace talvo_sdk::proxy {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// Lets a loopback server play the proxy and counts the requests it received, which tells a new
// test from a remembered answer. The first test covers the order of candidates and what counts as
// the same server, the second that a slow test blocks no other caller.
TEST(ProxyManager, KeepsTheFirstCandidateThatAnswersForAServer) {
  loopback::Server proxy;
  proxy.on("*", loopback::Reply{.status = 500});
  const std::string address = fmt::format("127.0.0.1:{}", proxy.port());
  ProxyManager manager({"http://[", "http://127.0.0.1:1", address});

  // Case, the default port 80 and the path don't matter, so the next call finds the same entry.
  EXPECT_EQ(manager.resolve_for("http://Service.invalid:80/a?b=c"), address);
  EXPECT_EQ(manager.resolve_for("HTTP://service.invalid/other"), address) << "from memory";
  EXPECT_THAT(proxy.lines(), ElementsAre("POST http://service.invalid/"));
  EXPECT_EQ(manager.resolve_for("http://service.invalid:8080"), address);
  EXPECT_THAT(proxy.lines(), SizeIs(2)) << "another port is another server";
  EXPECT_EQ(manager.resolve_for("no address"), std::nullopt);
  EXPECT_EQ(ProxyManager::instance().resolve_for("http://service.invalid"), std::nullopt);
}

TEST(ProxyManager, LetsNobodyWaitForAnothersTest) {
  loopback::Server proxy;
  loopback::Gate gate;
  proxy.on("*", loopback::Reply{});
  proxy.on("POST http://slow.invalid/", loopback::Reply{.hold = gate});
  ProxyManager manager({proxy.url()});
  std::jthread slow([&] { manager.resolve_for("http://slow.invalid"); });
  proxy.wait_for("POST http://slow.invalid/");
  // Would hang if resolve_for held its mutex while testing, because the gate opens only
  // afterwards.
  EXPECT_EQ(manager.resolve_for("http://quick.invalid"), proxy.url());
  gate.open();
}

}  // namespace
}  // namespace talvo_sdk::proxy
