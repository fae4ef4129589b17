// The service table: built-in addresses, and the file that replaces them.
#include "services/services.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace talvo_sdk::services {
namespace {

using testing::HasSubstr;

class Services : public testing::Test {
 protected:
  ~Services() override {
    unsetenv("TALVO_SERVICES");
    std::filesystem::remove(path_);
  }

  Expected<ServiceTable, std::string> load(std::string_view content) {
    std::ofstream(path_) << content;
    setenv("TALVO_SERVICES", path_.c_str(), 1);
    return ServiceTable::load();
  }

  const std::string path_ = testing::TempDir() + "services-" + std::to_string(getpid()) + ".json";
};

TEST_F(Services, HaveBuiltInAddressesThatNeverResolve) {
  const ServiceTable table = ServiceTable::load().value();
  EXPECT_EQ(table.address(Service::Account, Environment::Development), "https://account-dev.talvo.invalid");
  EXPECT_EQ(table.address(Service::Config, Environment::Production), "https://config-prod.talvo.invalid");
}

TEST_F(Services, CanBeReplacedOneByOne) {
  const auto table = load(R"({"identity": "http://127.0.0.1:8080", "legacy": "https://old.example.com"})");
  ASSERT_TRUE(table) << table.error();
  EXPECT_EQ(table->address(Service::Identity, Environment::Staging), "http://127.0.0.1:8080");
  EXPECT_EQ(table->address(Service::Legacy, Environment::Production), "https://old.example.com");
  EXPECT_EQ(table->address(Service::Events, Environment::UserAcceptanceTesting),
            "https://events-uat.talvo.invalid");
}

TEST_F(Services, TakeOnlySafeOrigins) {
  for (const char* origin :
       {"http://localhost:1", "http://127.8.0.1", "http://[::1]:80", "https://a.example:8443"}) {
    EXPECT_TRUE(load(fmt::format(R"({{"events": "{}"}})", origin))) << origin;
  }
  for (const char* origin :
       {"", "a.example", "http://a.example", "http://127.0.0.1.a.example", "http://localhost.a.example",
        "https://a.example/", "https://a.example/x", "https://a.example?x", "https://a.example#x",
        "https://user@a.example", "http://127.0.0.1@a.example", "ftp://a.example", "file:///etc",
        "https://a.example\\u0000", "https://a.example:99999", " https://a.example"}) {
    const auto table = load(fmt::format(R"({{"events": "{}"}})", origin));
    ASSERT_FALSE(table) << origin;
    EXPECT_THAT(table.error(), HasSubstr("`events` must be an origin"));
  }
}

TEST_F(Services, NameTheFileThatHoldsAnythingElse) {
  for (const char* content : {"", "[]", "{", R"({"account": 1})", R"({"acount": "https://a.example"})",
                              R"({"account": "https://a.example", "account": "https://b.example"})"}) {
    const auto table = load(content);
    ASSERT_FALSE(table) << content;
    EXPECT_THAT(table.error(), HasSubstr(path_));
  }
  for (const char* path : {"/nowhere/services.json", "/tmp"}) {
    setenv("TALVO_SERVICES", path, 1);
    EXPECT_EQ(ServiceTable::load().error(), fmt::format("TALVO_SERVICES: {}: can't be read", path));
  }
}

}  // namespace
}  // namespace talvo_sdk::services
