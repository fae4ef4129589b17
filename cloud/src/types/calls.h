// Calls: what is said in them, their history, and the insights that the dashboard service draws from them.
//
// The log never shows a word of a call. Debug texts of these records give the length of what was said or
// written about it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "types/events.h"

namespace talvo_sdk::types::structs {

// One piece of a transcript, as the engine half sends it.
struct TranscriptPublishEventData {
  std::string call_id;
  std::string speaker;
  std::string text;
  std::string start_time;
  std::string end_time;

  void fields(json::Fields& f);
};

// Goes into other documents as a value, see json::to_any().
struct CallTrackEventData {
  std::string call_id;
  std::string start_time;
  std::string end_time;                    // empty: the call starts
  std::vector<std::string> process_names;  // the programs that took part
  bool awaits_drain = false;               // speech intelligence listens, and will tell when it is through

  void fields(json::Fields& f);
};

// ---- History

// Times are the dashboard's texts.
struct CallInfo {
  std::string call_id;
  std::string start_time;
  std::string end_time;

  void fields(json::Fields& f);
};

struct CallListEventData {
  SdkResult result;
  std::vector<CallInfo> calls;

  void fields(json::Fields& f);
};

// ---- Insights

// Whole seconds.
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

  void fields(json::Fields& f);
};

// What the agent thinks of an insight.
struct InsightsFeedback {
  std::string rating;
  std::optional<std::string> reason;

  void fields(json::Fields& f);
};

struct InsightsSummary {
  std::string content;
  std::optional<InsightsFeedback> feedback;

  void fields(json::Fields& f);
};

struct InsightsActionItems {
  std::vector<std::string> content;
  std::optional<InsightsFeedback> feedback;

  void fields(json::Fields& f);
};

struct InsightsDiscussionPoints {
  std::vector<std::string> discussion_points;
  std::optional<InsightsFeedback> feedback;

  void fields(json::Fields& f);
};

// Something in the call that may break a rule.
struct InsightsAlert {
  std::string alert_type;
  std::string content;
  std::optional<std::string> severity;

  void fields(json::Fields& f);
};

struct InsightsData {
  std::string call_id;
  std::optional<std::string> start_time;
  std::optional<std::string> end_time;
  std::optional<std::string> analysis_status;
  std::optional<CallMetrics> metrics;
  std::optional<InsightsSummary> summary;
  std::optional<InsightsActionItems> action_items;
  std::optional<InsightsDiscussionPoints> discussion_points;
  std::optional<std::vector<InsightsAlert>> alerts;
  std::optional<std::string> additional_comments;

  void fields(json::Fields& f);
};

struct CallInsightsEventData {
  SdkResult result;
  std::string call_id;               // the one that was asked for
  std::optional<InsightsData> data;  // there when the request succeeded

  void fields(json::Fields& f);
};

// ---- The agent's changes to them

struct UpdateInsightFeedbackItem {
  std::string feedback_type;
  std::string rating;
  std::optional<std::string> dislike_reason;
};

struct UpdateCallInsightsData {
  std::string additional_comments;
  std::vector<UpdateInsightFeedbackItem> feedback_items;
};

}  // namespace talvo_sdk::types::structs
