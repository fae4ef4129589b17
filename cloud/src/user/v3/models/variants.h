// The models that a group's settings ask for, each in a version and for a direction. Which files these are,
// the releases tell (releases.h).
#pragma once

#include <vector>

#include "types/models.h"
#include "user/v3/records/entitlements.h"

namespace talvo_sdk::user::v3 {

// For the products that the group may use, in this order: accent translation, speech enhancement, noise
// cancellation, speech intelligence. A model needs a download unless a server runs it.
std::vector<types::structs::ModelInfo> model_variants(const GroupFeatures& features,
                                                      const GroupSettings& settings);

}  // namespace talvo_sdk::user::v3
