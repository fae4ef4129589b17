// The changes that can be made to the endpoint's state.
//
//   apply_update(state, AtEnabledStatusChanged{ModelState{.state = true, .model_in_use = "m1"}});
//   apply_update(state, MicEngagedStatusChanged{true});
#pragma once

#include <optional>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

#include "endpoint/state/endpoint_state.h"

namespace talvo_sdk::endpoint {

// Most kinds of update put their value in the place of one field.
template <typename Value, auto Field>
struct Sets {
  static constexpr auto kField = Field;
  Value value{};
};

struct LoggedInStatusChanged : Sets<bool, &EndpointState::logged_in_status> {};
struct MicEngagedStatusChanged : Sets<bool, &EndpointState::mic_engaged_status> {};
struct SpeakerEngagedStatusChanged : Sets<bool, &EndpointState::speaker_engaged_status> {};

struct AtEngagedStatusChanged : Sets<bool, &EndpointState::at_engaged_status> {};
struct NcEngagedStatusChanged : Sets<bool, &EndpointState::nc_engaged_status> {};
struct SeEngagedStatusChanged : Sets<bool, &EndpointState::se_engaged_status> {};
struct LtEngagedStatusChanged : Sets<bool, &EndpointState::lt_engaged_status> {};
struct InboundAtEngagedStatusChanged : Sets<bool, &EndpointState::inbound_at_engaged_status> {};
struct InboundNcEngagedStatusChanged : Sets<bool, &EndpointState::inbound_nc_engaged_status> {};
struct InboundSeEngagedStatusChanged : Sets<bool, &EndpointState::inbound_se_engaged_status> {};
struct InboundLtEngagedStatusChanged : Sets<bool, &EndpointState::inbound_lt_engaged_status> {};

struct AtEnabledStatusChanged : Sets<ModelState, &EndpointState::at_enabled_status> {};
struct NcEnabledStatusChanged : Sets<ModelState, &EndpointState::nc_enabled_status> {};
struct SeEnabledStatusChanged : Sets<ModelState, &EndpointState::se_enabled_status> {};
struct LtEnabledStatusChanged : Sets<ModelState, &EndpointState::lt_enabled_status> {};
struct InboundAtStatusChanged : Sets<ModelState, &EndpointState::inbound_at_enabled_status> {};
struct InboundNcStatusChanged : Sets<ModelState, &EndpointState::inbound_nc_enabled_status> {};
struct InboundSeStatusChanged : Sets<ModelState, &EndpointState::inbound_se_enabled_status> {};
struct InboundLtStatusChanged : Sets<ModelState, &EndpointState::inbound_lt_enabled_status> {};

struct LtLanguagesChanged : Sets<LanguagePair, &EndpointState::lt_languages> {};
struct InboundLtLanguagesChanged : Sets<LanguagePair, &EndpointState::inbound_lt_languages> {};
struct CallStatusChanged : Sets<CallStatus, &EndpointState::call_status> {};

// What is absent here stays as it is in the state.
struct HardwareStateChanged {
  HardwareState value;
};

struct IcpErrorAdded {
  IcpError value;
};

// This and the next one are about the oldest error with their code, if there is one.
struct IcpErrorRemoved {
  IcpErrorCode value;
};

struct IcpErrorResolvedChanged {
  IcpErrorCode code;
  bool resolved;
};

using StateUpdate = std::variant<
    LoggedInStatusChanged, MicEngagedStatusChanged, AtEngagedStatusChanged, NcEngagedStatusChanged,
    InboundNcStatusChanged, AtEnabledStatusChanged, NcEnabledStatusChanged, HardwareStateChanged,
    SpeakerEngagedStatusChanged, InboundNcEngagedStatusChanged, InboundAtEngagedStatusChanged,
    InboundAtStatusChanged, SeEngagedStatusChanged, InboundSeEngagedStatusChanged, SeEnabledStatusChanged,
    InboundSeStatusChanged, LtEngagedStatusChanged, InboundLtEngagedStatusChanged, LtEnabledStatusChanged,
    InboundLtStatusChanged, LtLanguagesChanged, InboundLtLanguagesChanged, IcpErrorAdded, CallStatusChanged,
    IcpErrorRemoved, IcpErrorResolvedChanged>;

void apply_update(EndpointState& state, const StateUpdate& update);

// "MicEngagedStatusChanged(true)"
std::string debug_text(const StateUpdate& update);

// Whether the update switches on or off, if it is of this kind.
template <typename Kind>
std::optional<bool> switched(const StateUpdate& update) {
  const Kind* const kind = std::get_if<Kind>(&update);
  if (!kind) return std::nullopt;
  if constexpr (std::is_same_v<decltype(kind->value), ModelState>) {
    return kind->value.state;
  } else {
    return kind->value;
  }
}

// One of these functions, as it stands for its kind in a table.
using Switched = std::optional<bool> (*)(const StateUpdate&);

// ---- The logout

// Nothing is engaged or enabled afterwards, and there is no call. Features keep their model and reason.
void reset_engagement_flags(EndpointState& state);

// The same for those who only hear updates: one for each device and feature.
std::vector<StateUpdate> all_off_updates();

}  // namespace talvo_sdk::endpoint
