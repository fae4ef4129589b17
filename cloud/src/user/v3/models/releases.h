// Completes a model with what the account service has released of its version.
#pragma once

#include <string>
#include <vector>

#include "model_service/model_service.h"
#include "user/v3/records/models.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::user::v3 {

// Takes the first release that this SDK is new enough for, and appends the versions of those before it to
// `skipped`. The model gets the link for this platform with its digest and the place of its file; without a
// link, one that runs on a server gets its key there.
void process_model_release(const ModelReleasesResponse& response, const system_info::SystemInfo& system_info,
                           const model_service::ModelService& files, types::structs::ModelInfo& model,
                           std::vector<std::string>& skipped);

}  // namespace talvo_sdk::user::v3
