// Which features can't be on together: whichever is switched on last switches the others off.
#pragma once

#include <vector>

#include "endpoint/state/state_update.h"

namespace talvo_sdk::endpoint {

// What has to follow the update, given the state before it: for each feature that must go, one update if it
// is enabled and one if it is engaged.
std::vector<StateUpdate> get_mutual_exclusivity_updates(const StateUpdate& update,
                                                        const EndpointState& state);

}  // namespace talvo_sdk::endpoint
