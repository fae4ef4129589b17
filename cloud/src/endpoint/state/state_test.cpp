/*
 * Checks the way of a report from JSON through a partial state and its updates into the endpoint's
 * state, and back to JSON as a difference. Small helpers do these steps, so that most tests
 * compare short texts. One list of members, each with a value that a fresh state doesn't have,
 * serves as the report in which everything is on. Other tests cover refused reports, errors of the
 * same code, the state after a logout and the features that switch each other off.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "endpoint/state/exclusivity.h"
#include "endpoint/state/partial_state.h"
#include "endpoint/state/report.h"

namespace talvo_sdk::endpoint {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

// The states must be readable, as value() is taken without a check; bad reports are tested through
// read_report.
std::vector<StateUpdate> updates_of(const std::string& states) {
  return json::read<PartialEndpointState>(states).value().to_updates();
}

// Applies the updates alone and doesn't ask for those of exclusivity. That is why rival features
// can all be on together in the states used below.
EndpointState after(const std::string& states, EndpointState state = {}) {
  for (const StateUpdate& update : updates_of(states)) apply_update(state, update);
  return state;
}

std::string changes(const EndpointState& before, const EndpointState& now) {
  return json::write(PartialEndpointState::between(before, now));
}

// The names of the kinds, without the ending that they share.
std::string kinds(const std::vector<StateUpdate>& updates) {
  std::vector<std::string> names;
  for (const StateUpdate& update : updates) {
    const std::string text = debug_text(update);
    // A find that fails gives npos, the largest value, so min picks whichever ending is there.
    // "CallStatusChanged(" is cut to "Call", while a kind without that ending, such as
    // HardwareStateChanged, is cut at the bracket.
    names.push_back(text.substr(0, std::min(text.find("StatusChanged"), text.find('('))));
  }
  return fmt::to_string(fmt::join(names, " "));
}

// Every key in its order, with a value that the state doesn't begin with.
const std::vector<std::string> kMembers = {
    R"("loggedInStatus":true)",
    R"("micEngagedStatus":true)",
    R"("atEngagedStatus":true)",
    R"("ncEngagedStatus":true)",
    R"("speakerEngagedStatus":true)",
    R"("inboundNcEngagedStatus":true)",
    R"("inboundAtEngagedStatus":true)",
    R"("inboundAtEnabledStatus":{"state":true,"modelInUse":"a"})",
    R"("inboundNcEnabledStatus":{"state":true,"modelInUse":"b"})",
    R"("atEnabledStatus":{"state":true,"modelInUse":"c","reason":"user"})",
    R"("ncEnabledStatus":{"state":true,"modelInUse":"d"})",
    R"("seEngagedStatus":true)",
    R"("inboundSeEngagedStatus":true)",
    R"("seEnabledStatus":{"state":true,"modelInUse":"e"})",
    R"("inboundSeEnabledStatus":{"state":true,"modelInUse":"f"})",
    R"("ltEngagedStatus":true)",
    R"("inboundLtEngagedStatus":true)",
    R"("ltEnabledStatus":{"state":true,"modelInUse":"g"})",
    R"("inboundLtEnabledStatus":{"state":true,"modelInUse":"h"})",
    R"("ltLanguages":{"source":"en","target":"es"})",
    R"("inboundLtLanguages":{"source":"es","target":"en"})",
    R"("callStatus":{"state":true,"callId":"c1"})",
    (R"("hardwareState":{"os":"Debian","processor":null,"machineId":null,"headset":null,)"
     R"("mic":{"name":"n","vendor":"v","connectionType":"Hdmi","serialNumber":null}})"),
    (R"("icpError":[{"errorCode":"CPU_ERROR","info":{}},)"
     R"({"errorCode":"HEADSET_ERROR","resolved":false,"info":{"message":"m"}}])"),
};
// In the format the doubled braces stand for plain ones, and the inner pair takes the joined
// members. It relies on kMembers being defined above it, as both are set up in that order.
const std::string kEverything = fmt::format("{{{}}}", fmt::join(kMembers, ","));

// Each member goes in alone and must come out alone with the same text. This catches a field that
// is missing from one of the lists in partial_state.cpp or wired to the wrong member.
TEST(EndpointState, TellsEachReportedFieldAndNoOther) {
  for (const std::string& member : kMembers) {
    EXPECT_EQ(changes({}, after("{" + member + "}")), "{" + member + "}");
  }
  const EndpointState everything = after(kEverything);
  EXPECT_EQ(changes({}, everything), kEverything);
  // Equal states have nothing to tell, even with everything on.
  EXPECT_EQ(changes(everything, everything), "{}");
}

// The report has its keys in the order of writing, the updates come in that of to_updates: inbound
// NC is the ninth key but the fifth update. The two errors give an update each.
TEST(EndpointState, TakesAReportInAFixedOrder) {
  EXPECT_EQ(kinds(updates_of(kEverything)),
            "LoggedIn MicEngaged AtEngaged NcEngaged InboundNc AtEnabled NcEnabled Call HardwareStateChanged "
            "SpeakerEngaged InboundNcEngaged InboundAtEngaged InboundAt SeEngaged InboundSeEngaged SeEnabled "
            "InboundSe LtEngaged InboundLtEngaged LtEnabled InboundLt LtLanguagesChanged "
            "InboundLtLanguagesChanged IcpErrorAdded IcpErrorAdded");
  // Three ways to say nothing: a key in the wrong case, a null and an empty list.
  EXPECT_EQ(kinds(updates_of(R"({"LoggedInStatus":true,"micEngagedStatus":null,"icpError":[]})")), "");
}

TEST(EndpointState, RefusesBadReports) {
  // The beginning of the error tells which step failed. A null under "states" is found and then
  // refused, so it isn't called missing. The last case uses the name of the error code in C++,
  // where JSON has "CPU_ERROR".
  const std::pair<std::string, std::string> cases[] = {
      {"", "Failed to parse JSON: "},
      {"[]", "Missing 'states' field in JSON"},
      {R"({"state":{}})", "Missing 'states' field in JSON"},
      {R"({"states":null})", "Failed to deserialize states: "},
      {R"({"states":{"micEngagedStatus":true,"loggedInStatus":"true"}})", "Failed to deserialize states: "},
      {R"({"states":{"atEnabledStatus":{"state":true}}})", "Failed to deserialize states: "},
      {R"({"states":{"atEnabledStatus":{"state":true,"modelInUse":"","reason":null}}})",
       "Failed to deserialize states: "},
      {R"({"states":{"icpError":[{"errorCode":"HighCpuUsage","info":{}}]}})",
       "Failed to deserialize states: "},
  };
  for (const auto& [text, error] : cases) {
    const auto report = read_report<PartialEndpointState>(text, "states");
    ASSERT_FALSE(report) << text;
    EXPECT_THAT(report.error(), StartsWith(error)) << text;
  }
}

// Applying a hardware update merges it: the processor and the headset are new, while the system
// and the mic stay from the report before.
TEST(EndpointState, KeepsTheHardwareThatAReportLeavesOut) {
  const EndpointState state = after(
      R"({"hardwareState":{"processor":"p","headset":{"name":"h","vendor":"","connectionType":"USB"}}})",
      after(kEverything));
  EXPECT_EQ(json::write(state.hardware_state),
            R"({"os":"Debian","processor":"p","machineId":null,)"
            R"("headset":{"name":"h","vendor":"","connectionType":"Usb","serialNumber":null},)"
            R"("mic":{"name":"n","vendor":"v","connectionType":"Hdmi","serialNumber":null}})");
}

TEST(EndpointState, ChangesOnlyTheOldestErrorOfACode) {
  // Neither sets a code, so both have the default, HighCpuUsage, and differ only in their message.
  const IcpError older{.info = {.message = "older"}}, newer{.info = {.message = "newer"}};
  EndpointState state{.icp_error = {older, newer}};
  // No error has this code, so nothing is removed.
  apply_update(state, IcpErrorRemoved{IcpErrorCode::AudioDeviceFailure});
  // Both errors match, but only the first in the list is marked as resolved, and the removal below
  // takes that same one.
  apply_update(state, IcpErrorResolvedChanged{IcpErrorCode::HighCpuUsage, true});
  EXPECT_THAT(state.icp_error, ElementsAre(IcpError{.resolved = true, .info = older.info}, newer));
  apply_update(state, IcpErrorRemoved{IcpErrorCode::HighCpuUsage});
  EXPECT_THAT(state.icp_error, ElementsAre(newer));
  EXPECT_EQ(changes(state, {}), R"({"icpError":[]})");
}

TEST(EndpointState, HasNothingOnAfterALogout) {
  const EndpointState before = after(kEverything);
  // What a logout may leave standing: the hardware and the errors. The login flag is set so that
  // it doesn't show up as a difference.
  const EndpointState bare{
      .logged_in_status = true, .hardware_state = before.hardware_state, .icp_error = before.icp_error};

  EndpointState reset = before;
  reset_engagement_flags(reset);
  // The reset turns the feature off but keeps its model and reason.
  EXPECT_EQ(reset.at_enabled_status, (ModelState{false, "c", "user"}));
  // Against the bare state no flag is on, and neither languages nor a call are left. The models
  // that were kept still differ, so the text isn't empty.
  EXPECT_THAT(changes(bare, reset), testing::Not(testing::ContainsRegex("true|Languages|call")));
  // The languages did go, but a difference can't tell that.
  EXPECT_THAT(changes(before, reset), testing::Not(testing::HasSubstr("Languages")));

  EndpointState told = before;
  for (const StateUpdate& update : all_off_updates()) apply_update(told, update);
  // The updates work otherwise than the reset: they clear the models and reasons too, but leave
  // both pairs of languages and the call, which are members 19 to 21.
  EXPECT_EQ(changes(bare, told), fmt::format("{{{},{},{}}}", kMembers[19], kMembers[20], kMembers[21]));
}

TEST(Exclusivity, SwitchesRivalsOff) {
  const ModelState on{.state = true};
  const std::string at = "AtEnabled AtEngaged ", nc = "NcEnabled NcEngaged ", se = "SeEnabled SeEngaged ",
                    lt = "LtEnabled LtEngaged ", in_nc = "InboundNc InboundNcEngaged ",
                    in_se = "InboundSe InboundSeEngaged ", in_lt = "InboundLt InboundLtEngaged ";
  // The expected texts list the rivals in the order of the table, enabled before engaged. The last
  // three cases give nothing: inbound AT has no rule, a default update means off, and engaging a
  // feature isn't enabling it.
  const std::pair<StateUpdate, std::string> cases[] = {
      {AtEnabledStatusChanged{on}, se + lt + in_se + in_lt},
      {NcEnabledStatusChanged{on}, at + se + lt + in_se + in_lt},
      {SeEnabledStatusChanged{on}, at + nc + lt + in_nc + in_lt},
      {LtEnabledStatusChanged{on}, at + nc + se + in_nc + in_se},
      {InboundNcStatusChanged{on}, in_se + in_lt},
      {InboundSeStatusChanged{on}, in_nc + in_lt},
      {InboundLtStatusChanged{on}, in_nc + in_se},
      {InboundAtStatusChanged{on}, " "},
      {SeEnabledStatusChanged(), " "},
      {SeEngagedStatusChanged{true}, " "},
  };
  for (const auto& [update, expected] : cases) {
    // Every rival is on in this state, so each gives both of its updates. The added space matches
    // the one that ends each name above, and turns an empty result into " ".
    EXPECT_EQ(kinds(get_mutual_exclusivity_updates(update, after(kEverything))) + " ", expected)
        << debug_text(update);
  }

  // Here SE is engaged without being enabled, and inbound LT is enabled without being engaged.
  // Each gives one update, and the rivals that are off give none.
  const EndpointState some{.se_engaged_status = true, .inbound_lt_enabled_status = on};
  EXPECT_EQ(kinds(get_mutual_exclusivity_updates(AtEnabledStatusChanged{on}, some)), "SeEngaged InboundLt");
}

}  // namespace
}  // namespace talvo_sdk::endpoint
