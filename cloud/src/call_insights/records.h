// The dashboard service's records and what becomes of them. Everything in its replies may be missing.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "types/calls.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::call_insights {

struct ApiCallItem {
  std::string call_id;
  std::string start_time;
  std::string end_time;

  void fields(json::Fields& f);
};

struct CallListResponse {
  std::vector<ApiCallItem> calls;

  void fields(json::Fields& f);
};

// Seconds.
struct ApiMetrics {
  double call_duration = 0;
  double agent_talk_duration = 0;
  double customer_talk_duration = 0;
  double at_engaged_duration = 0;
  double nc_engaged_duration = 0;
  double se_engaged_duration = 0;
  double lt_engaged_duration = 0;

  void fields(json::Fields& f);
};

struct ApiFeedback {
  std::string rating;
  std::optional<std::string> dislike_reason;

  void fields(json::Fields& f);
};

template <typename T>
struct ApiInsightValue {
  T value;
  std::optional<ApiFeedback> feedback;

  void fields(json::Fields& f);
};

struct ApiInsights {
  std::optional<ApiInsightValue<std::string>> summary;
  std::optional<ApiInsightValue<std::vector<std::string>>> discussion_points;
  std::optional<ApiInsightValue<std::vector<std::string>>> action_items;
  std::optional<std::string> additional_comments;

  void fields(json::Fields& f);
};

struct ApiComplianceAlert {
  std::string alert_type;
  std::string alert_content;

  void fields(json::Fields& f);
};

struct CallInsightsResponse {
  std::string call_id;
  std::optional<std::string> start_time;
  std::optional<std::string> end_time;
  std::optional<std::string> analysis_status;
  std::optional<ApiMetrics> metrics;
  std::optional<ApiInsights> insights;
  std::optional<std::vector<ApiComplianceAlert>> compliance_alerts;

  void fields(json::Fields& f);
};

std::vector<types::structs::CallInfo> to_call_list(CallListResponse reply);
types::structs::InsightsData to_insights(CallInsightsResponse reply);

// The bodies of updates.
std::string comments_request(std::string group_id, std::string comments);
std::string feedback_request(std::string group_id,
                             const std::vector<types::structs::UpdateInsightFeedbackItem>& items);

}  // namespace talvo_sdk::call_insights
