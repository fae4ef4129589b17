// Turns the cloud half's records into those that cross the bridge, and back. No conversion can fail.
//
// Records that are the same on both sides need none: they are handed over as they are.
#pragma once

#include "bridge/records.h"

namespace talvo_sdk::bridge {

xlink::LtConfiguration to_bridge(types::structs::LtConfiguration translation);
xlink::QsiConfiguration to_bridge(types::structs::QsiConfiguration intelligence);
xlink::Settings to_bridge(types::structs::Settings settings);
xlink::Preferences to_bridge(types::structs::Preferences preferences);

xlink::ModelInfo to_bridge(types::structs::ModelInfo model);
xlink::SelectedModelsEventData to_bridge(types::structs::SelectedModelsEventData selected);

xlink::ActivationEventData to_bridge(types::structs::ActivationEventData activation);
xlink::HeartbeatEventData to_bridge(types::structs::HeartbeatEventData heartbeat);
xlink::AuthConfig to_bridge(types::structs::AuthConfig login);
xlink::InstallerIdVerifyEventData to_bridge(types::structs::InstallerIdVerifyEventData verified);

xlink::InsightsFeedback to_bridge(types::structs::InsightsFeedback feedback);
xlink::InsightsAlert to_bridge(types::structs::InsightsAlert alert);
xlink::InsightsData to_bridge(types::structs::InsightsData insights);
xlink::CallInsightsEventData to_bridge(types::structs::CallInsightsEventData insights);

types::structs::SdkInitConfig from_bridge(xlink::SdkInitConfig config);
types::structs::OAuth2Config from_bridge(xlink::OAuth2Config config);
types::structs::EndpointPreference from_bridge(xlink::UserPreferences preference);
types::structs::UpdateCallInsightsData from_bridge(xlink::UpdateCallInsightsData changes);

// A byte that names no type is taken as a custom event.
types::enums::TelemetryEventType telemetry_event_type(std::uint8_t number);

}  // namespace talvo_sdk::bridge
