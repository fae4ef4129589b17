// Against a real server and a real cache directory.
#include "common/app_config/config_fetch_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <fstream>

#include "common/app_config/proxy_resolver.h"
#include "loopback/server.h"
#include "support/engine_log.h"
#include "support/received.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using loopback::Reply;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

constexpr std::size_t kLimit = ConfigFetchService::kMaxResponseSize;
const std::string kServed = R"({"NearFieldHeadsets":["Boom",7],"FarFieldHeadsets":["Puck"],"Other":1})";
const std::string kCopy =
    R"({"NearFieldHeadsets":["Old"],"FarFieldHeadsets":"x","settings_last_updated_at":"t1"})";
const AppConfigData kServedData{{"Boom"}, {"Puck"}};
const AppConfigData kCopyData{{"Old"}, {}};

std::string Padded(std::string text, std::size_t size) {
  text.resize(size, ' ');
  return text;
}

class ConfigFetch : public testing::Test {
 protected:
  ConfigFetch() { server_.on("GET /config", Reply{.body = kServed}); }

  ConfigFetchService Service(const std::string& copy = "") {
    std::ofstream(cache_.path() / "config.json") << copy;
    return {[this](const AppConfigData& data) { fetched_.Add(data); }, cache_.path(), server_.url("/config")};
  }

  loopback::Server server_;
  const support::TemporaryDirectory cache_;
  support::Received<AppConfigData> fetched_;
};

TEST_F(ConfigFetch, TakesTheCopyOnlyForUnchangedSettings) {
  const struct {
    std::string copy, timestamp;
    AppConfigData data;
    std::string timestamp_after;
  } cases[] = {
      {kCopy, "t1", kCopyData, "t1"},
      {Padded(kCopy, kLimit), "t1", kCopyData, "t1"},
      {Padded(kCopy, kLimit + 1), "t1", kServedData, "t1"},
      {kCopy, "t2", kServedData, "t2"},
      {kCopy, "", kServedData, "t1"},
      {R"({"NearFieldHeadsets":[],"settings_last_updated_at":"t1"})", "t1", kServedData, "t1"},
      {"{", "", kServedData, ""},
  };
  for (const auto& [copy, timestamp, data, timestamp_after] : cases) {
    SCOPED_TRACE(copy.substr(0, 100) + timestamp);
    fetched_.Clear();
    ConfigFetchService service = Service(copy);
    service.FetchAsync(timestamp);
    EXPECT_THAT(fetched_.Await(data == kCopyData ? 0 : 1), ElementsAre(data));
    EXPECT_EQ(service.GetCachedSettingsTimestamp(), timestamp_after);
  }
  EXPECT_EQ(server_.requests().size(), 5);
  EXPECT_EQ(server_.requests().front().header("Accept"), "application/json");
}

TEST_F(ConfigFetch, AFailedDownloadEndsInOneEmptyRecord) {
  const std::pair<Reply, const char*> cases[] = {
      {{.status = 500, .body = kServed}, "fetch failed — HTTP 500"},
      {{.body = kServed, .cut_after = 5}, "fetch failed — HTTP 0"},
      {{.status = 302, .headers = {{"Location", "file:///etc/passwd"}}}, "fetch failed — HTTP 0"},
      {{.body = "<html>"}, "JSON parse failed"},
      {{.body = Padded(kServed, kLimit + 1)}, "response exceeds 1048576 bytes"},
      {{.body = std::string(10000, ' '), .endless = true}, "response exceeds 1048576 bytes"},
  };
  for (const auto& [reply, line] : cases) {
    const support::EngineLog log;
    server_.on("GET /config", reply);
    fetched_.Clear();
    ConfigFetchService service = Service();
    service.FetchAsync("t1");
    fetched_.Await(1);
    service.Shutdown();
    EXPECT_THAT(fetched_.All(), ElementsAre(AppConfigData{}));
    EXPECT_THAT(log.Text(), HasSubstr(line));
  }
}

TEST_F(ConfigFetch, FetchesFromTheOverrideWithoutLoggingItsQuery) {
  const support::EngineLog log;
  server_.on("GET /other?signature=secret", Reply{.status = 302, .headers = {{"Location", "/moved"}}});
  server_.on("GET /moved", Reply{.body = Padded(kCopy, kLimit)});
  ConfigFetchService service = Service();
  service.SetOverrideUrl(server_.url("/other?signature=secret"));
  service.FetchAsync("");
  EXPECT_THAT(fetched_.Await(1), ElementsAre(kCopyData));
  service.SetOverrideUrl("");
  EXPECT_EQ(service.GetEffectiveUrl(), server_.url("/config"));
  service.Shutdown();
  EXPECT_THAT(log.Text(), Not(HasSubstr("secret")));
}

TEST_F(ConfigFetch, RunsOneDownloadAtATime) {
  loopback::Gate gate;
  server_.on("GET /config", Reply{.body = kServed, .hold = gate});
  ConfigFetchService service = Service();
  service.FetchAsync("t1");
  service.FetchAsync("t2");
  EXPECT_EQ(service.GetCachedSettingsTimestamp(), "t1");
  gate.open();
  // The first fetch counts as running until its callback has returned.
  while (service.GetCachedSettingsTimestamp() != "t3") service.FetchAsync("t3");
  EXPECT_THAT(fetched_.Await(2), ElementsAre(kServedData, kServedData));
  EXPECT_EQ(server_.requests().size(), 2);
}

TEST_F(ConfigFetch, AShutdownCutsTheDownloadOffAndDeliversNothing) {
  server_.on("GET /config", Reply{.hold = loopback::Gate()});
  ConfigFetchService service = Service(kCopy);
  service.FetchAsync("");
  server_.wait_for("GET /config");
  const auto begin = std::chrono::steady_clock::now();
  service.Shutdown();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
  service.FetchAsync("t1");
  EXPECT_THAT(fetched_.All(), IsEmpty());
}

TEST(ProxyResolver, TriesAProxyWithOnePost) {
  loopback::Server proxy;
  proxy.on("POST http://service.invalid/ping", Reply{.status = 407, .body = "Who are you?"},
           Reply{.status = 0});
  EXPECT_EQ(ProxyResolver::ValidateProxy("", proxy.url()), -1);
  EXPECT_EQ(ProxyResolver::ValidateProxy(proxy.url(), ""), -1);
  EXPECT_THAT(proxy.requests(), IsEmpty());
  EXPECT_EQ(ProxyResolver::ValidateProxy(proxy.url(), "http://service.invalid/ping"), 407);
  EXPECT_EQ(proxy.wait_for("*").header("accept"), "text/plain");
  EXPECT_EQ(proxy.wait_for("*").header("Content-Type"), "application/json");
  EXPECT_EQ(ProxyResolver::ValidateProxy(proxy.url(), "http://service.invalid/ping"), 0);
}

}  // namespace
}  // namespace talvo
