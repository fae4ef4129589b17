// What each kind of update does.
#include "endpoint/state/state_update.h"

#include <algorithm>

#include <fmt/format.h>

#include "utils/json/json.h"

namespace talvo_sdk::endpoint {
namespace {

template <typename Value, auto Field>
void change(EndpointState& state, const Sets<Value, Field>& update) {
  state.*Field = update.value;
}

void change(EndpointState& state, const HardwareStateChanged& update) {
  const HardwareState& news = update.value;
  HardwareState& hardware = state.hardware_state;
  if (news.os) hardware.os = news.os;
  if (news.processor) hardware.processor = news.processor;
  if (news.machine_id) hardware.machine_id = news.machine_id;
  if (news.mic) hardware.mic = news.mic;
  if (news.headset) hardware.headset = news.headset;
}

void change(EndpointState& state, const IcpErrorAdded& update) {
  state.icp_error.push_back(update.value);
}

void change(EndpointState& state, const IcpErrorRemoved& update) {
  const auto error = std::ranges::find(state.icp_error, update.value, &IcpError::error_code);
  if (error != state.icp_error.end()) state.icp_error.erase(error);
}

void change(EndpointState& state, const IcpErrorResolvedChanged& update) {
  const auto error = std::ranges::find(state.icp_error, update.code, &IcpError::error_code);
  if (error != state.icp_error.end()) error->resolved = update.resolved;
}

template <typename Kind>
std::string text_of(const Kind& update) {
  return fmt::format("{}({})", json::type_name<Kind>(), json::debug(update.value));
}

std::string text_of(const IcpErrorResolvedChanged& update) {
  return fmt::format("IcpErrorResolvedChanged {{ code: {}, resolved: {} }}", json::debug(update.code),
                     update.resolved);
}

}  // namespace

void apply_update(EndpointState& state, const StateUpdate& update) {
  std::visit([&state](const auto& kind) { change(state, kind); }, update);
}

std::string debug_text(const StateUpdate& update) {
  return std::visit([](const auto& kind) { return text_of(kind); }, update);
}

void reset_engagement_flags(EndpointState& state) {
  for (ModelState* enabled :
       {&state.at_enabled_status, &state.nc_enabled_status, &state.se_enabled_status,
        &state.lt_enabled_status, &state.inbound_at_enabled_status, &state.inbound_nc_enabled_status,
        &state.inbound_se_enabled_status, &state.inbound_lt_enabled_status}) {
    enabled->state = false;
  }
  for (bool* engaged : {&state.mic_engaged_status, &state.speaker_engaged_status, &state.at_engaged_status,
                        &state.nc_engaged_status, &state.se_engaged_status, &state.lt_engaged_status,
                        &state.inbound_at_engaged_status, &state.inbound_nc_engaged_status,
                        &state.inbound_se_engaged_status, &state.inbound_lt_engaged_status}) {
    *engaged = false;
  }
  state.lt_languages.reset();
  state.inbound_lt_languages.reset();
  state.call_status = {};
}

std::vector<StateUpdate> all_off_updates() {
  return {SpeakerEngagedStatusChanged(),   InboundAtEngagedStatusChanged(), InboundNcEngagedStatusChanged(),
          InboundAtStatusChanged(),        MicEngagedStatusChanged(),       AtEngagedStatusChanged(),
          NcEngagedStatusChanged(),        InboundNcStatusChanged(),        AtEnabledStatusChanged(),
          NcEnabledStatusChanged(),        SeEngagedStatusChanged(),        InboundSeEngagedStatusChanged(),
          SeEnabledStatusChanged(),        InboundSeStatusChanged(),        LtEngagedStatusChanged(),
          InboundLtEngagedStatusChanged(), LtEnabledStatusChanged(),        InboundLtStatusChanged()};
}

}  // namespace talvo_sdk::endpoint
