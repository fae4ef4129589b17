// Turns the records that cross the bridge into those of the engine half and its hosts, and back. No
// conversion can fail: numbers that this version doesn't know become the unknown value, numbers too large the
// largest.
#pragma once

#include <vector>

#include "bridge/records.h"
#include "catalogue/model_discovery.h"
#include "common/account_records.h"
#include "talvo/call_insights.h"
#include "talvo/requests.h"

namespace talvo {

namespace xlink = talvo_sdk::xlink;

}  // namespace talvo

namespace talvo::cloud_interop {

// ---- From the cloud half

SdkResult from_cloud(const xlink::SdkResult& result);
ActivationEventDataInternal from_cloud(const xlink::ActivationEventData& activation);
HeartbeatEventDataInternal from_cloud(const xlink::HeartbeatEventData& heartbeat);
InstallerIdVerifyData from_cloud(const xlink::InstallerIdVerifyEventData& verified);
AutoUpdateEventData from_cloud(const xlink::AutoUpdateEventData& update);
SelectedModelInfo from_cloud(const xlink::ModelInfo& model);
std::vector<SelectedModelInfo> from_cloud(const xlink::SelectedModelsEventData& selected);
CallListEventData from_cloud(const xlink::CallListEventData& calls);
InsightsData from_cloud(const xlink::InsightsData& insights);
CallInsightsEventData from_cloud(const xlink::CallInsightsEventData& insights);

// ---- To the cloud half

xlink::OAuth2Config to_cloud(const OAuth2Config& config);
xlink::OnboardingForm to_cloud(const OnboardingForm& form);
xlink::UserPreferences to_cloud(const PreferenceUpdate& update);
xlink::UpdateCallInsightsData to_cloud(const UpdateCallInsightsData& changes);

}  // namespace talvo::cloud_interop
