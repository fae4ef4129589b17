// The agent's past calls, what the service learnt from each of them, and what the agent thinks of that.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "talvo/account.h"

namespace talvo {

// ---- Calls -----------------------------------------------------------------------------------------------

struct CallInfo {
  std::string call_id;
  std::string start_time;  // times as the service writes them
  std::string end_time;
};

// One page of the call history.
struct CallListEventData {
  SdkResult result;
  std::vector<CallInfo> calls;
};

// ---- Insights of one call --------------------------------------------------------------------------------

// Seconds. "Engaged" counts while a product converted the voice: at accent translation, nc noise
// cancellation, se speech enhancement, lt language translation; "inbound" in the speaker's direction, else
// the microphone's.
struct CallMetrics {
  std::int64_t call_duration = 0;
  std::int64_t agent_talk_duration = 0;
  std::int64_t customer_talk_duration = 0;
  std::int64_t at_engaged_duration = 0;
  std::int64_t nc_engaged_duration = 0;
  std::int64_t inbound_nc_engaged_duration = 0;
  std::int64_t se_engaged_duration = 0;
  std::int64_t inbound_se_engaged_duration = 0;
  std::int64_t lt_engaged_duration = 0;
  std::int64_t inbound_lt_engaged_duration = 0;
};

// What the agent thinks of one insight.
struct InsightsFeedback {
  std::string rating;
  std::optional<std::string> reason;
};

struct InsightsSummary {
  std::string text;
  std::optional<InsightsFeedback> feedback;
};

struct InsightsActionItems {
  std::vector<std::string> items;
  std::optional<InsightsFeedback> feedback;
};

struct InsightsDiscussionPoints {
  std::vector<std::string> items;
  std::optional<InsightsFeedback> feedback;
};

struct InsightsAlert {
  std::string alert_type;
  std::string content;
  std::optional<std::string> severity;
};

struct InsightsData {
  std::string call_id;
  std::optional<std::string> start_time;
  std::optional<std::string> end_time;
  std::string analysis_status;  // as the service names it
  CallMetrics metrics;
  std::optional<InsightsSummary> summary;
  std::optional<InsightsActionItems> action_items;
  std::optional<InsightsDiscussionPoints> discussion_points;
  std::optional<std::vector<InsightsAlert>> alerts;
  std::optional<std::string> additional_comments;
};

struct CallInsightsEventData {
  SdkResult result;
  std::string call_id;
  std::optional<InsightsData> insights;
};

// ---- Feedback --------------------------------------------------------------------------------------------

struct UpdateInsightFeedbackItem {
  std::string feedback_type;  // which insight
  std::string rating;
  std::optional<std::string> dislike_reason;
};

struct UpdateCallInsightsData {
  std::string additional_comments;
  std::vector<UpdateInsightFeedbackItem> feedbacks;
};

}  // namespace talvo
