// From two states to their difference, and from a difference to updates.
#include "endpoint/state/partial_state.h"

#include "utils/json/json.h"

namespace talvo_sdk::endpoint {
namespace {

// The kind is named by the caller, the value's type is deduced. What counts is whether the value
// is there, not what it is: a reported false becomes an update as well, or nothing could be
// switched off by a report.
template <typename Kind, typename Value>
void add(std::vector<StateUpdate>& updates, const std::optional<Value>& value) {
  if (value) updates.emplace_back(Kind{*value});
}

}  // namespace

// Starts with every field empty and fills in those whose values differ, so two equal states give
// an object that is written as {}. A new field of the state needs a line here, in to_updates and
// in fields; without it here, its changes go unreported.
PartialEndpointState PartialEndpointState::between(const EndpointState& before, const EndpointState& now) {
  PartialEndpointState changes;
  // Generic, because the members are of different types. The assignment copies the new value
  // whole. For the languages both sides are optionals, so a pair that has gone copies its
  // emptiness, and the field looks as if nothing had changed.
  const auto compare = [&](auto field, auto& change) {
    if (before.*field != now.*field) change = now.*field;
  };
  compare(&EndpointState::logged_in_status, changes.logged_in_status);
  compare(&EndpointState::mic_engaged_status, changes.mic_engaged_status);
  compare(&EndpointState::at_engaged_status, changes.at_engaged_status);
  compare(&EndpointState::nc_engaged_status, changes.nc_engaged_status);
  compare(&EndpointState::speaker_engaged_status, changes.speaker_engaged_status);
  compare(&EndpointState::inbound_nc_engaged_status, changes.inbound_nc_engaged_status);
  compare(&EndpointState::inbound_at_engaged_status, changes.inbound_at_engaged_status);
  // A ModelState is compared as a whole: if only the reason changes, the state and the model are
  // told again with it.
  compare(&EndpointState::inbound_at_enabled_status, changes.inbound_at_enabled_status);
  compare(&EndpointState::inbound_nc_enabled_status, changes.inbound_nc_enabled_status);
  compare(&EndpointState::at_enabled_status, changes.at_enabled_status);
  compare(&EndpointState::nc_enabled_status, changes.nc_enabled_status);
  compare(&EndpointState::se_engaged_status, changes.se_engaged_status);
  compare(&EndpointState::inbound_se_engaged_status, changes.inbound_se_engaged_status);
  compare(&EndpointState::se_enabled_status, changes.se_enabled_status);
  compare(&EndpointState::inbound_se_enabled_status, changes.inbound_se_enabled_status);
  compare(&EndpointState::lt_engaged_status, changes.lt_engaged_status);
  compare(&EndpointState::inbound_lt_engaged_status, changes.inbound_lt_engaged_status);
  compare(&EndpointState::lt_enabled_status, changes.lt_enabled_status);
  compare(&EndpointState::inbound_lt_enabled_status, changes.inbound_lt_enabled_status);
  compare(&EndpointState::lt_languages, changes.lt_languages);
  compare(&EndpointState::inbound_lt_languages, changes.inbound_lt_languages);
  compare(&EndpointState::call_status, changes.call_status);
  // A single new device brings the whole hardware along, including the parts that stayed the same.
  compare(&EndpointState::hardware_state, changes.hardware_state);
  // The whole list is taken, not just the new errors. When the last error goes, the field holds an
  // empty list, written as "icpError":[], which differs from a field that isn't there.
  compare(&EndpointState::icp_error, changes.icp_error);
  return changes;
}

// The updates are meant to be applied one after another, so a later one acts on what the earlier
// ones left. If a report enables both AT and NC, AT comes first; a caller that also applies the
// exclusivity updates then sees NC switch AT off. Moving a line can therefore change which feature
// survives.
std::vector<StateUpdate> PartialEndpointState::to_updates() const {
  std::vector<StateUpdate> updates;
  add<LoggedInStatusChanged>(updates, logged_in_status);
  add<MicEngagedStatusChanged>(updates, mic_engaged_status);
  add<AtEngagedStatusChanged>(updates, at_engaged_status);
  add<NcEngagedStatusChanged>(updates, nc_engaged_status);
  // Inbound NC comes before the outbound features: SE or LT enabled further down in the same
  // report would switch it off.
  add<InboundNcStatusChanged>(updates, inbound_nc_enabled_status);
  add<AtEnabledStatusChanged>(updates, at_enabled_status);
  add<NcEnabledStatusChanged>(updates, nc_enabled_status);
  add<CallStatusChanged>(updates, call_status);
  add<HardwareStateChanged>(updates, hardware_state);
  add<SpeakerEngagedStatusChanged>(updates, speaker_engaged_status);
  add<InboundNcEngagedStatusChanged>(updates, inbound_nc_engaged_status);
  add<InboundAtEngagedStatusChanged>(updates, inbound_at_engaged_status);
  add<InboundAtStatusChanged>(updates, inbound_at_enabled_status);
  add<SeEngagedStatusChanged>(updates, se_engaged_status);
  add<InboundSeEngagedStatusChanged>(updates, inbound_se_engaged_status);
  // SE follows AT and NC, and LT follows SE, so of these outbound features LT wins when all are
  // enabled at once.
  add<SeEnabledStatusChanged>(updates, se_enabled_status);
  add<InboundSeStatusChanged>(updates, inbound_se_enabled_status);
  add<LtEngagedStatusChanged>(updates, lt_engaged_status);
  add<InboundLtEngagedStatusChanged>(updates, inbound_lt_engaged_status);
  add<LtEnabledStatusChanged>(updates, lt_enabled_status);
  add<InboundLtStatusChanged>(updates, inbound_lt_enabled_status);
  add<LtLanguagesChanged>(updates, lt_languages);
  add<InboundLtLanguagesChanged>(updates, inbound_lt_languages);
  // The list has no update of its own. Each entry is added singly in the order of the report,
  // which keeps the oldest first, and an empty list adds nothing.
  if (icp_error) {
    for (const IcpError& error : *icp_error) updates.emplace_back(IcpErrorAdded{error});
  }
  return updates;
}

// Fields are written in this order, which differs from that of to_updates. On reading, a null
// counts as missing and an unknown key is passed over; keys are matched by case, so
// "LoggedInStatus" has no effect.
void PartialEndpointState::fields(json::Fields& f) {
  // Empty means that the optional holds nothing: a false is still written, since it is a change to
  // tell.
  f.optional("loggedInStatus", logged_in_status).leave_out_empty();
  f.optional("micEngagedStatus", mic_engaged_status).leave_out_empty();
  f.optional("atEngagedStatus", at_engaged_status).leave_out_empty();
  f.optional("ncEngagedStatus", nc_engaged_status).leave_out_empty();
  f.optional("speakerEngagedStatus", speaker_engaged_status).leave_out_empty();
  f.optional("inboundNcEngagedStatus", inbound_nc_engaged_status).leave_out_empty();
  f.optional("inboundAtEngagedStatus", inbound_at_engaged_status).leave_out_empty();
  f.optional("inboundAtEnabledStatus", inbound_at_enabled_status).leave_out_empty();
  f.optional("inboundNcEnabledStatus", inbound_nc_enabled_status).leave_out_empty();
  f.optional("atEnabledStatus", at_enabled_status).leave_out_empty();
  f.optional("ncEnabledStatus", nc_enabled_status).leave_out_empty();
  f.optional("seEngagedStatus", se_engaged_status).leave_out_empty();
  f.optional("inboundSeEngagedStatus", inbound_se_engaged_status).leave_out_empty();
  f.optional("seEnabledStatus", se_enabled_status).leave_out_empty();
  f.optional("inboundSeEnabledStatus", inbound_se_enabled_status).leave_out_empty();
  f.optional("ltEngagedStatus", lt_engaged_status).leave_out_empty();
  f.optional("inboundLtEngagedStatus", inbound_lt_engaged_status).leave_out_empty();
  f.optional("ltEnabledStatus", lt_enabled_status).leave_out_empty();
  f.optional("inboundLtEnabledStatus", inbound_lt_enabled_status).leave_out_empty();
  f.optional("ltLanguages", lt_languages).leave_out_empty();
  f.optional("inboundLtLanguages", inbound_lt_languages).leave_out_empty();
  f.optional("callStatus", call_status).leave_out_empty();
  f.optional("hardwareState", hardware_state).leave_out_empty();
  // An empty list is there, so it is written as [].
  f.optional("icpError", icp_error).leave_out_empty();
}

}  // namespace talvo_sdk::endpoint
