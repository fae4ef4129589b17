#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "endpoint/events/endpoint_telemetry_event.h"
#include "endpoint/events/event_state_converter.h"
#include "endpoint/events/test_fixture.h"

namespace talvo_sdk::endpoint {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::SizeIs;
using enum types::enums::TelemetryEventType;

constexpr std::string_view kTelemetry = "POST /api/v1/events/telemetry";

TEST(EventStateConverter, GivesKnownEventsTheirOwnProperties) {
  const std::string all =
      R"({"FileName":"f","Reason":"r","version":"v","EventType":"e","Flow":"l","ModelType":"m","VoiceType":"t",)"
      R"("Change":"c","InboundKey":"i","OutboundKey":"o","mic":"a","speaker":"b","physicalMic":"A",)"
      R"("physicalSpeaker":"B","failureSubReason":"s","deviceRoleChanged":"d","Action":"x","Source":"y",)"
      R"("UsedMic":"u","ModelVersion":"1"})";
  const struct {
    std::string name, properties, expected;
  } cases[] = {
      {"ModelDownloadStarted", all, R"({"fileName":"f"})"},
      {"ModelDownloadSucceeded", all, R"({"fileName":"f"})"},
      {"ModelDownloadFailed", all, R"({"fileName":"f","reason":"r"})"},
      {"ModelLoadFailedEvent", all, R"({"fileName":"f","reason":"r"})"},
      {"InstallerDownloadStarted", all, R"({"fileName":"f","version":"v"})"},
      {"InstallerDownloadSucceeded", all, R"({"fileName":"f","version":"v"})"},
      {"InstallerDownloadFailed", all, R"({"fileName":"f","reason":"r","version":"v"})"},
      {"AutoUpdateAppUIEvent", all, R"({"eventType":"e","version":"v"})"},
      {"AutoUpdateTriggerEvent", all, R"({"eventType":"e","version":"v"})"},
      {"ModelSwitchEvent", all, R"({"fileName":"f","flow":"l"})"},
      {"VoiceSelectedEvent", all, R"({"modelType":"m","voiceType":"t"})"},
      {"SeKeyChangeEvent", all, R"({"change":"c","inboundKey":"i","outboundKey":"o"})"},
      {"VoicePersonalisationEvent", all,
       R"({"action":"x","eventType":"e","modelVersion":"1","reason":"r","source":"y","usedMic":"u"})"},
      {"AecCallEngaged", all, R"({"mic":"a","physicalMic":"A","physicalSpeaker":"B","speaker":"b"})"},
      {"AecCallDisengaged", all,
       R"({"deviceRoleChanged":"d","failureSubReason":"s","mic":"a","physicalMic":"A","physicalSpeaker":"B",)"
       R"("reason":"","speaker":"b"})"},
      // Arrays, and what can't be read
      {"InstallerDownloadFailed", R"(["f","v"])", R"({"fileName":"f","reason":"","version":"v"})"},
      {"ModelDownloadStarted", R"(["f","v"])", R"({"fileName":""})"},
      {"ModelDownloadStarted", R"({"FileName":"f","fileName":"f"})", R"({"fileName":""})"},
      {"InstallerDownloadStarted", R"({"fileName":"f","version":2})", R"({"fileName":"","version":""})"},
      {"ModelDownloadStarted", "null", R"({"fileName":""})"},
      // Unknown names
      {"modelDownloadStarted", R"({"FileName":1})", R"({"FileName":1})"},
      {"Other", "null", "null"},
  };
  for (const auto& [name, properties, expected] : cases) {
    const auto event = try_convert_to_event_state(
        CustomEvent, fmt::format(R"({{"data":{{"name":"{}","properties":{}}}}})", name, properties));
    ASSERT_TRUE(event) << name;
    EXPECT_EQ(json::write(event->data.at("properties")), expected) << name;
  }
}

TEST(EventStateConverter, PassesOverWhatHasNoEvent) {
  for (const char* text :
       {"", "[]", "{}", R"({"name":""})", R"({"name":1})", R"({"name":"N","data":null})"}) {
    EXPECT_FALSE(try_convert_to_event_state(CustomEvent, text)) << text;
  }
  EXPECT_FALSE(try_convert_to_event_state(ApplicationStart, R"({"name":"N"})"));
  EXPECT_FALSE(try_convert_to_event_state(FrameDropsDetected, "{"));
}

struct EndpointTelemetry : testing::Test, TestEndpoint {
  Result send(types::enums::TelemetryEventType type, std::string_view text, const EndpointState& state = {}) {
    const ConvertedEvent event = try_convert_to_event_state(type, text).value();
    return sender.send_converted_event(event.name, event.data, "2.0.1", state);
  }

  EndpointTelemetryEvent sender{setup};
};

TEST_F(EndpointTelemetry, DescribesTheDeviceBesideTheProperties) {
  sender.set_group_settings(settings);
  const EndpointState state{.at_enabled_status = {true, "at1"},
                            .nc_enabled_status = {true, "nc1"},
                            .inbound_lt_enabled_status = {true, "lt1"},
                            .hardware_state = {.os = "Debian 12", .machine_id = "HOST"}};
  ASSERT_TRUE(send(CustomEvent, R"({"name":"ping","state":1,"processor":"own","appVersion":"own"})", state));
  ASSERT_TRUE(send(VoicePersonalisationEvent, R"({"data":{"Action":"a"}})"));

  EXPECT_THAT(
      delivered(kTelemetry),
      ElementsAre(
          EndsWith(R"("device":{"appGeneration":"","appVersion":"2.0.1","inboundModelType":"LT",)"
                   R"("inboundModelVersion":"lt1","machineName":"HOST","operatingSystem":"Debian 12",)"
                   R"("outboundModelType":"AT","outboundModelVersion":"at1","processor":"own"},)"
                   R"("properties":{}})"),
          EndsWith(R"("device":{"appGeneration":"","appVersion":"2.0.1"},"properties":{"action":"a",)"
                   R"("eventType":"","modelVersion":"","reason":"","source":"","usedMic":""}})")));
  EXPECT_EQ(events(kTelemetry).at(0)["eventName"], "ping");
  EXPECT_EQ(events(kTelemetry).at(1)["eventName"], "VoicePersonalisationEvent");
}

TEST_F(EndpointTelemetry, SendsOnceItHasSettings) {
  EXPECT_TRUE(send(CustomEvent, R"({"name":"Skipped"})"));
  EXPECT_FALSE(std::filesystem::exists(setup.config_dir));
  sender.set_group_settings(settings);
  EXPECT_TRUE(send(CustomEvent, R"({"name":"Sent"})"));
  EXPECT_THAT(delivered(), SizeIs(1));
}

TEST(TokenSlot, AuthorisesOnlyWithAWellFormedToken) {
  const auto slot = std::make_shared<TokenSlot>();
  const auto headers = create_bearer_token_header_provider(slot);
  const http::Headers bare{{"Content-Type", "application/json"}};
  const std::string token = loopback::token_for("A");
  for (const std::string other : {"", "opaque"}) {
    ASSERT_TRUE(slot->set_text(token));
    EXPECT_EQ(headers(), (http::Headers{bare[0], {"Authorization", "Bearer " + token}}));
    EXPECT_EQ(slot->set_text(other).has_value(), other.empty());
    EXPECT_EQ(headers(), bare);
  }
}

}  // namespace
}  // namespace talvo_sdk::endpoint
