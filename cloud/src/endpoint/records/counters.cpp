// The fields of the counters.
#include "endpoint/records/counters.h"

#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

// Ties each counter to its name in an event's JSON. The events list their metrics in fields
// methods of their own, so writing an event leads down to these. The names belong to the format
// that the service receives: a member can be renamed without harm to it, but a changed text here
// changes the report. No counter is left out for being 0.
void MetricsData::fields(json::Fields& f) {
  f.required("loggedInDuration", logged_in_duration);
  f.required("micEngagedDuration", mic_engaged_duration);
  f.required("speakerEngagedDuration", speaker_engaged_duration);
  f.required("atEngagedDuration", at_engaged_duration);
  f.required("inboundAtEngagedDuration", inbound_at_engaged_duration);
  f.required("ncEngagedDuration", nc_engaged_duration);
  f.required("inboundNcEngagedDuration", inbound_nc_engaged_duration);
  f.required("atEnabledDuration", at_enabled_duration);
  f.required("inboundAtEnabledDuration", inbound_at_enabled_duration);
  f.required("ncEnabledDuration", nc_enabled_duration);
  f.required("inboundNcEnabledDuration", inbound_nc_enabled_duration);
  f.required("seEngagedDuration", se_engaged_duration);
  f.required("inboundSeEngagedDuration", inbound_se_engaged_duration);
  f.required("seEnabledDuration", se_enabled_duration);
  f.required("inboundSeEnabledDuration", inbound_se_enabled_duration);
  f.required("ltEngagedDuration", lt_engaged_duration);
  f.required("inboundLtEngagedDuration", inbound_lt_engaged_duration);
  f.required("ltEnabledDuration", lt_enabled_duration);
  f.required("inboundLtEnabledDuration", inbound_lt_enabled_duration);
}

// Calls have no figures for enabled time, nor for the inbound side of at. Names shared with
// MetricsData cover a single call here.
void CallMetricsData::fields(json::Fields& f) {
  f.required("callDuration", call_duration);
  f.required("agentTalkDuration", agent_talk_duration);
  f.required("customerTalkDuration", customer_talk_duration);
  f.required("atEngagedDuration", at_engaged_duration);
  f.required("ncEngagedDuration", nc_engaged_duration);
  f.required("inboundNcEngagedDuration", inbound_nc_engaged_duration);
  f.required("seEngagedDuration", se_engaged_duration);
  f.required("inboundSeEngagedDuration", inbound_se_engaged_duration);
  f.required("ltEngagedDuration", lt_engaged_duration);
  f.required("inboundLtEngagedDuration", inbound_lt_engaged_duration);
}

// The model type isn't listed, so two models can give entries with the same streamId. An empty key
// is still written, as "". The duration arrives already cut to whole seconds.
void RawMetric::fields(json::Fields& f) {
  f.required("streamId", stream_id);
  f.required("featureKey", feature_key);
  f.required("parentFeatureKey", parent_feature_key);
  f.required("duration", duration);
}

}  // namespace talvo_sdk::endpoint
