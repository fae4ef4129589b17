// The reports as the cloud half gets them: their whole text.
#include "control/reports/state_building.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "support/short_names.h"

namespace talvo::control {
namespace {

// Checks the reports at the text level, where key names, order and escaping show. The engine state
// is built by BuildEngineState from a request, the changes, the state before and the direction as
// it is now, and to_json turns it into the text compared. One test spells out whole texts for
// telling situations, another walks through the products and directions and compares parsed JSON
// instead. The audio states are plain flag structures that go to to_json directly. Model and
// Devices only supply inputs for the table of cases.
ModelParams Model(ModelType type, const char* version) {
  return {.model_type = type, .version = Version(version)};
}

// Both entries have the id "usb", so the id alone doesn't tell them apart: a speaker request must
// end at the second one. Its name holds the byte 0xff, which never occurs in UTF-8, and so tests
// that serialising replaces it instead of throwing.
std::vector<AudioDeviceInfo> Devices() {
  return {{.id = "usb", .name = "Input", .type = AudioDeviceType::Mic},
          {.id = "usb",
           .name = "Head\xff",
           .vendor = "Acme",
           .type = AudioDeviceType::Spk,
           .device_class = AudioDeviceClass::USB}};
}

// Texts are compared, not parsed values, so a changed key order or a key too many fails as well.
// In the first case accent translation 3.2.1 replaces noise cancellation 2.0.0: the old product is
// reported as off, with its version and a reason, next to the new one. With no changes, as in the
// fourth case, only the direction's own engaged flag remains.
TEST(EngineState, NamesWhatARequestTouched) {
  const struct {
    const char* what;
    SynthesisParams request;
    Changes changes;
    SynthModelState before;
    DirectionState now;
    std::string states;
  } cases[] = {
      {"a switch of products",
       {.enable = true, .model = kAt, .context = SynthesisContext::Application},
       {.model = true},
       {SynthesisParams{.enable = true, .model = kNc}, Model(kNc, "2.0.0")},
       {Model(kAt, "3.2.1"), true},
       R"({"atEnabledStatus":{"modelInUse":"3.2.1","state":true},"atEngagedStatus":true,)"
       R"("micEngagedStatus":true,"ncEnabledStatus":{"modelInUse":"2.0.0","reason":"user_product_switch",)"
       R"("state":false},"ncEngagedStatus":false})"},
      {"the user switches off",
       {.model = kSe, .context = SynthesisContext::User, .is_mic = false},
       {.enable = true},
       {SynthesisParams{.enable = true, .model = kSe}},
       {Model(kSe, "1.0"), true},
       R"({"inboundSeEnabledStatus":{"modelInUse":"1.0","reason":"user_manual_disable","state":false},)"
       R"("inboundSeEngagedStatus":false,"speakerEngagedStatus":true})"},
      {"what was off already has no reason, and another product's model no version",
       {.model = kSe, .context = SynthesisContext::User},
       {.model = true},
       {SynthesisParams{.model = kNc}, Model(kAt, "1.0")},
       {Model(kNc, "2.0")},
       R"({"micEngagedStatus":false,"ncEnabledStatus":{"modelInUse":"","state":false},)"
       R"("ncEngagedStatus":false,"seEnabledStatus":{"modelInUse":"","state":false},)"
       R"("seEngagedStatus":false})"},
      {"the same request again",
       {.enable = true},
       {},
       {SynthesisParams{}},
       {},
       R"({"micEngagedStatus":false})"},
      {"another device, whose name is no UTF-8",
       {.enable = true, .device = "usb", .is_mic = false},
       {.device = true},
       {},
       {.device_infos = Devices},
       R"({"hardwareState":{"headset":{"connectionType":"USB","name":"Head�","serialNumber":"",)"
       R"("vendor":"Acme"}},"inboundNcEnabledStatus":{"modelInUse":"","state":true},)"
       R"("inboundNcEngagedStatus":false,"speakerEngagedStatus":false})"},
      {"a translation, while the devices can't be listed",
       {.enable = true, .model = kLt, .lt_config = LanguageTranslationConfig{"en-US", "es-ES"}},
       {.device = true},
       {},
       {.device_infos = []() -> std::vector<AudioDeviceInfo> { throw std::runtime_error("gone"); }},
       R"({"ltEnabledStatus":{"modelInUse":"","state":true},"ltEngagedStatus":false,)"
       R"("ltLanguages":{"source":"en-US","target":"es-ES"},"micEngagedStatus":false})"},
  };
  // The rows hold just the inner "states" object. The envelope with the event type is added here,
  // and the row's description names the case that failed.
  for (const auto& [what, request, changes, before, now, states] : cases) {
    EXPECT_EQ(to_json(BuildEngineState(request, changes, before, now)),
              R"({"eventType":"ENDPOINT_STATE","states":)" + states + "}")
        << what;
  }
}

// Four products in two directions give eight reports, so a mixed-up key shows for the exact pair.
TEST(EngineState, GivesEveryProductItsOwnKeysInEachDirection) {
  const std::pair<ModelType, std::string> products[] = {{kAt, "at"}, {kNc, "nc"}, {kSe, "se"}, {kLt, "lt"}};
  for (const auto& [type, letters] : products) {
    for (const bool is_mic : {true, false}) {
      // For the microphone "at" stays as it is. For the speaker the first letter is raised and the
      // word put in front, which gives "inboundAt" and then "inboundAtEnabledStatus".
      const std::string prefix =
          is_mic ? letters : "inbound" + (char(std::toupper(letters[0])) + letters.substr(1));
      // The state before and the model in use are left empty, hence the empty "modelInUse" below.
      // An active device is enough to make both engaged flags true.
      const auto report = BuildEngineState({.enable = true, .model = type, .is_mic = is_mic},
                                           {.enable = true}, {}, {.device_active = true});
      // The library reads a list of pairs that each begin with a string as an object. Key order
      // plays no part in this comparison.
      const nlohmann::json expected = {{prefix + "EnabledStatus", {{"modelInUse", ""}, {"state", true}}},
                                       {prefix + "EngagedStatus", true},
                                       {is_mic ? "micEngagedStatus" : "speakerEngagedStatus", true}};
      EXPECT_EQ(nlohmann::json::parse(to_json(report))["states"], expected);
    }
  }
}

// Flags that are false are written too, unlike the engine state, which leaves out products that
// the request didn't touch.
TEST(AudioState, WritesAllItsFlags) {
  EXPECT_EQ(to_json(audio_state::AudioMicStateData{.micEngagedStatus = true, .ncEngagedStatus = true}),
            R"({"atEngagedStatus":false,"ltEngagedStatus":false,"micEngagedStatus":true,)"
            R"("ncEngagedStatus":true,"seEngagedStatus":false})");
  EXPECT_EQ(to_json(audio_state::AudioSpeakerStateData{.speakerEngagedStatus = true,
                                                       .inboundLtEngagedStatus = true}),
            R"({"inboundAtEngagedStatus":false,"inboundLtEngagedStatus":true,"inboundNcEngagedStatus":false,)"
            R"("inboundSeEngagedStatus":false,"speakerEngagedStatus":true})");
}

}  // namespace
}  // namespace talvo::control
