// The "states" object: those fields of the endpoint's state that have changed. The engine half reports in
// this form, and the event service is told in it.
#pragma once

#include <optional>
#include <vector>

#include "endpoint/state/state_update.h"

namespace talvo_sdk::endpoint {

struct PartialEndpointState {
  // The fields of `now` that differ. That a pair of languages has gone can't be told.
  static PartialEndpointState between(const EndpointState& before, const EndpointState& now);

  // One update for each field that is there and for each error. Their order is fixed, whatever that of the
  // keys was: it decides which of two rival features stays on.
  std::vector<StateUpdate> to_updates() const;

  std::optional<bool> logged_in_status;
  std::optional<bool> mic_engaged_status;
  std::optional<bool> at_engaged_status;
  std::optional<bool> nc_engaged_status;
  std::optional<bool> speaker_engaged_status;
  std::optional<bool> inbound_nc_engaged_status;
  std::optional<bool> inbound_at_engaged_status;
  std::optional<ModelState> inbound_at_enabled_status;
  std::optional<ModelState> inbound_nc_enabled_status;
  std::optional<ModelState> at_enabled_status;
  std::optional<ModelState> nc_enabled_status;
  std::optional<bool> se_engaged_status;
  std::optional<bool> inbound_se_engaged_status;
  std::optional<ModelState> se_enabled_status;
  std::optional<ModelState> inbound_se_enabled_status;
  std::optional<bool> lt_engaged_status;
  std::optional<bool> inbound_lt_engaged_status;
  std::optional<ModelState> lt_enabled_status;
  std::optional<ModelState> inbound_lt_enabled_status;
  std::optional<LanguagePair> lt_languages;
  std::optional<LanguagePair> inbound_lt_languages;
  std::optional<CallStatus> call_status;
  std::optional<HardwareState> hardware_state;
  std::optional<std::vector<IcpError>> icp_error;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::endpoint
