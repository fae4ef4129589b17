// Keys of the records, and their conversions.
#include "call_insights/records.h"

#include <cstdint>
#include <limits>
#include <utility>

#include "utils/json/json.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::call_insights {

using namespace types::structs;

void ApiCallItem::fields(json::Fields& f) {
  f.optional("callId", call_id);
  f.optional("startTime", start_time);
  f.optional("endTime", end_time);
}

void CallListResponse::fields(json::Fields& f) {
  f.optional("calls", calls);
}

void ApiMetrics::fields(json::Fields& f) {
  f.optional("callDurationInSeconds", call_duration);
  f.optional("agentTalkDurationInSeconds", agent_talk_duration);
  f.optional("customerTalkDurationInSeconds", customer_talk_duration);
  f.optional("atEngagedDurationInSeconds", at_engaged_duration);
  f.optional("ncEngagedDurationInSeconds", nc_engaged_duration);
  f.optional("seEngagedDurationInSeconds", se_engaged_duration);
  f.optional("ltEngagedDurationInSeconds", lt_engaged_duration);
}

void ApiFeedback::fields(json::Fields& f) {
  f.optional("rating", rating);
  f.optional("dislikeReason", dislike_reason).shown_as_length();
}

template <typename T>
void ApiInsightValue<T>::fields(json::Fields& f) {
  f.optional("value", value).shown_as_length();
  f.optional("feedback", feedback);
}

void ApiInsights::fields(json::Fields& f) {
  f.optional("summary", summary);
  f.optional("discussionPoints", discussion_points);
  f.optional("actionItems", action_items);
  f.optional("additionalComments", additional_comments).shown_as_length();
}

void ApiComplianceAlert::fields(json::Fields& f) {
  f.optional("alertType", alert_type);
  f.optional("alertContent", alert_content).shown_as_length();
}

void CallInsightsResponse::fields(json::Fields& f) {
  f.optional("callId", call_id);
  f.optional("startTime", start_time);
  f.optional("endTime", end_time);
  f.optional("analysisStatus", analysis_status);
  f.optional("metrics", metrics);
  f.optional("insights", insights);
  f.optional("complianceAlerts", compliance_alerts);
}

namespace {

// Without the fraction. What doesn't fit becomes the nearest number that does.
std::int64_t whole(double seconds) {
  using Limits = std::numeric_limits<std::int64_t>;
  constexpr double kEnd = 9223372036854775808.0;  // the first number above the highest
  if (seconds >= kEnd) return Limits::max();
  if (seconds < -kEnd) return Limits::min();
  return static_cast<std::int64_t>(seconds);
}

CallMetrics to_metrics(const ApiMetrics& metrics) {
  return {.call_duration = whole(metrics.call_duration),
          .agent_talk_duration = whole(metrics.agent_talk_duration),
          .customer_talk_duration = whole(metrics.customer_talk_duration),
          .at_engaged_duration = whole(metrics.at_engaged_duration),
          .nc_engaged_duration = whole(metrics.nc_engaged_duration),
          .se_engaged_duration = whole(metrics.se_engaged_duration),
          .lt_engaged_duration = whole(metrics.lt_engaged_duration)};
}

// Feedback without a rating is none.
std::optional<InsightsFeedback> to_feedback(std::optional<ApiFeedback> feedback) {
  if (!feedback) return std::nullopt;
  InsightsFeedback converted{text::trim(feedback->rating), std::move(feedback->dislike_reason)};
  if (converted.rating.empty()) return std::nullopt;
  return converted;
}

template <typename Item, typename T>
std::optional<Item> to_item(std::optional<ApiInsightValue<T>> insight) {
  if (!insight) return std::nullopt;
  return Item{std::move(insight->value), to_feedback(std::move(insight->feedback))};
}

struct ApiUpdateCallInsightsRequest {
  std::string group_id;
  std::string additional_comments;

  void fields(json::Fields& f) {
    f.required("groupId", group_id);
    f.required("additionalComments", additional_comments);
  }
};

struct ApiUpdateInsightFeedbackItemRequest : UpdateInsightFeedbackItem {
  void fields(json::Fields& f) {
    f.required("feedbackType", feedback_type);
    f.required("rating", rating);
    f.optional("dislikeReason", dislike_reason);
  }
};

struct ApiUpdateCallInsightsFeedbackRequest {
  std::string group_id;
  std::vector<ApiUpdateInsightFeedbackItemRequest> feedbacks;

  void fields(json::Fields& f) {
    f.required("groupId", group_id);
    f.required("feedbacks", feedbacks);
  }
};

}  // namespace

std::vector<CallInfo> to_call_list(CallListResponse reply) {
  std::vector<CallInfo> calls;
  for (ApiCallItem& call : reply.calls) {
    calls.push_back({std::move(call.call_id), std::move(call.start_time), std::move(call.end_time)});
  }
  return calls;
}

InsightsData to_insights(CallInsightsResponse reply) {
  InsightsData data{.call_id = std::move(reply.call_id),
                    .start_time = std::move(reply.start_time),
                    .end_time = std::move(reply.end_time),
                    .analysis_status = std::move(reply.analysis_status)};
  if (reply.metrics) data.metrics = to_metrics(*reply.metrics);
  if (reply.insights) {
    data.summary = to_item<InsightsSummary>(std::move(reply.insights->summary));
    data.action_items = to_item<InsightsActionItems>(std::move(reply.insights->action_items));
    data.discussion_points = to_item<InsightsDiscussionPoints>(std::move(reply.insights->discussion_points));
    data.additional_comments = std::move(reply.insights->additional_comments);
  }
  if (reply.compliance_alerts) {
    std::vector<InsightsAlert>& alerts = data.alerts.emplace();
    for (ApiComplianceAlert& alert : *reply.compliance_alerts) {
      alerts.push_back({std::move(alert.alert_type), std::move(alert.alert_content), std::nullopt});
    }
  }
  return data;
}

std::string comments_request(std::string group_id, std::string comments) {
  return json::write(ApiUpdateCallInsightsRequest{std::move(group_id), std::move(comments)});
}

std::string feedback_request(std::string group_id, const std::vector<UpdateInsightFeedbackItem>& items) {
  ApiUpdateCallInsightsFeedbackRequest request{std::move(group_id), {}};
  for (const UpdateInsightFeedbackItem& item : items) request.feedbacks.push_back({item});
  return json::write(request);
}

}  // namespace talvo_sdk::call_insights
