// The events from before a login, as the event service gets them.
#include "telemetry/routing/prelogin_service.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "support/delivery_setup.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace testing;
using Type = types::enums::TelemetryEventType;

const std::string kHead = R"({"appGeneration":"gen","appVersion":"2.0.1",)";
const std::string kTime = R"("eventTime":"2025-06-15T00:00:00+00:00",)";

struct PreLogin : support::DeliverySetup, Test {
  static std::shared_ptr<const system_info::SystemInfo> host() {
    return std::make_shared<const system_info::SystemInfo>(
        system_info::SystemInfo{.operating_system = {"OS", "12"},
                                .cpu = {"brand", "cpu"},
                                .memory = {.kibibytes = 64},
                                .machine = {"box"},
                                .user = {"domain", "account"},
                                .app_version = {2, 0, 1},
                                .app_generation = "gen"});
  }

  std::string sent(Type type, std::string_view json) {
    EXPECT_TRUE(service.try_send(type, json, {}));
    return delivered("POST /api/v1/events/pre-login").at(count++);
  }

  PreLoginService service{delivery, {}, directory.path(), host()};
  std::size_t count = 0;
};

TEST_F(PreLogin, DeclinesOtherEventsWithoutTouchingTheDisk) {
  EXPECT_FALSE(service.try_send(Type::AgentLogin, R"({"name":"InstallSuccessEvent"})", {}));
  EXPECT_FALSE(service.try_send(Type::CustomEvent, R"({"data":{"name":"InstallSuccessEvent "}})", {}));
  EXPECT_FALSE(service.try_send(Type::CustomEvent, "{", {}));
  EXPECT_TRUE(std::filesystem::is_empty(directory.path()));
}

TEST_F(PreLogin, ReportsTheStart) {
  EXPECT_EQ(sent(Type::ApplicationStart, R"({"data":{"username":"ann"}})"),
            kHead + kTime +
                R"("eventType":"application_started","cpuModel":"cpu","machineId":"box","metadata":"",)"
                R"("osDetails":"OS 12","sysDomainName":"domain","userName":"ann","userDomainName":"domain",)"
                R"("availableMemory":"64","deviceType":"PC","processorBrand":"brand","processor":"cpu",)"
                R"("modelType":"Unknown"})");
  EXPECT_EQ(server.requests().at(0).header("Accept"), "application/json");
  EXPECT_THAT(sent(Type::ApplicationStart, R"({"username":"bob"})"), HasSubstr(R"("userName":"bob")"));
  EXPECT_THAT(sent(Type::ApplicationStart, "no JSON"), HasSubstr(R"("userName":"")"));
}

TEST_F(PreLogin, ReportsTheInstallation) {
  const auto installed = [&](const std::string& properties) {
    return sent(Type::CustomEvent,
                R"({"data":{"name":"InstallSuccessEvent","properties":)" + properties + "}}");
  };
  EXPECT_EQ(installed(R"({"InstallerId":7,"InstallationId":"abc","InstallationTime":"noon"})"),
            kHead + R"("sysDomainName":"domain","driverVersion":"","driverInstallationStatus":"",)" + kTime +
                R"("eventType":"install_success","installerId":"abc","cpuModel":"cpu","machineId":"box",)"
                R"("metadata":"noon","osDetails":"OS 12","processorBrand":"brand"})");
  EXPECT_THAT(installed(R"({"InstallerId":"","InstallationId":"abc"})"), HasSubstr(R"("installerId":"",)"));
}

TEST_F(PreLogin, ReportsTheExit) {
  EXPECT_EQ(
      sent(Type::ApplicationExit, R"({"terminate_reason":"bye"})"),
      kHead + kTime +
          R"("eventType":"application_exit","machineId":"box","osDetails":"OS 12","userName":"account",)"
          R"("processor":"cpu","modelType":"Unknown","productType":"Unknown","terminateReason":"bye",)"
          R"("groupId":"","userId":""})");
  service.set_model_type("AT");
  service.set_product_type("NC");
  EXPECT_THAT(sent(Type::ApplicationExit, R"({"model_type":"","product_type":"own"})"),
              HasSubstr(R"("modelType":"AT","productType":"own")"));
}

}  // namespace
}  // namespace talvo_sdk::telemetry
