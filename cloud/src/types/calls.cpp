// The fields of the call records.
#include "types/calls.h"

#include "utils/json/json.h"

namespace talvo_sdk::types::structs {

void TranscriptPublishEventData::fields(json::Fields& f) {
  f.required("call_id", call_id);
  f.required("speaker", speaker);
  f.required("text", text).shown_as_length();
  f.required("start_time", start_time);
  f.required("end_time", end_time);
}

void CallTrackEventData::fields(json::Fields& f) {
  f.required("callId", call_id);
  f.required("startTime", start_time);
  f.defaulted("endTime", end_time);
  f.defaulted("processNames", process_names);
  f.defaulted("awaitsDrain", awaits_drain);
}

void CallInfo::fields(json::Fields& f) {
  f.debug_only("call_id", call_id);
  f.debug_only("start_time", start_time);
  f.debug_only("end_time", end_time);
}

void CallListEventData::fields(json::Fields& f) {
  f.debug_only("result", result);
  f.debug_only("calls", calls);
}

void CallMetrics::fields(json::Fields& f) {
  f.debug_only("call_duration", call_duration);
  f.debug_only("agent_talk_duration", agent_talk_duration);
  f.debug_only("customer_talk_duration", customer_talk_duration);
  f.debug_only("at_engaged_duration", at_engaged_duration);
  f.debug_only("nc_engaged_duration", nc_engaged_duration);
  f.debug_only("inbound_nc_engaged_duration", inbound_nc_engaged_duration);
  f.debug_only("se_engaged_duration", se_engaged_duration);
  f.debug_only("inbound_se_engaged_duration", inbound_se_engaged_duration);
  f.debug_only("lt_engaged_duration", lt_engaged_duration);
  f.debug_only("inbound_lt_engaged_duration", inbound_lt_engaged_duration);
}

void InsightsFeedback::fields(json::Fields& f) {
  f.debug_only("rating", rating);
  f.debug_only("reason", reason).shown_as_length();
}

void InsightsSummary::fields(json::Fields& f) {
  f.debug_only("content", content).shown_as_length();
  f.debug_only("feedback", feedback);
}

void InsightsActionItems::fields(json::Fields& f) {
  f.debug_only("content", content).shown_as_length();
  f.debug_only("feedback", feedback);
}

void InsightsDiscussionPoints::fields(json::Fields& f) {
  f.debug_only("discussion_points", discussion_points).shown_as_length();
  f.debug_only("feedback", feedback);
}

void InsightsAlert::fields(json::Fields& f) {
  f.debug_only("alert_type", alert_type);
  f.debug_only("content", content).shown_as_length();
  f.debug_only("severity", severity);
}

void InsightsData::fields(json::Fields& f) {
  f.debug_only("call_id", call_id);
  f.debug_only("start_time", start_time);
  f.debug_only("end_time", end_time);
  f.debug_only("analysis_status", analysis_status);
  f.debug_only("metrics", metrics);
  f.debug_only("summary", summary);
  f.debug_only("action_items", action_items);
  f.debug_only("discussion_points", discussion_points);
  f.debug_only("alerts", alerts);
  f.debug_only("additional_comments", additional_comments).shown_as_length();
}

void CallInsightsEventData::fields(json::Fields& f) {
  f.debug_only("result", result);
  f.debug_only("call_id", call_id);
  f.debug_only("data", data);
}

}  // namespace talvo_sdk::types::structs
