// The client against a dashboard service that answers from a script.
#include "call_insights/call_insights_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "loopback/server.h"
#include "support/log_of.h"
#include "utils/json/json.h"

namespace talvo_sdk::call_insights {
namespace {

using loopback::Reply;
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using user::UserError;

const std::stop_token kNeverStops;

struct Dashboard : loopback::Server {
  Dashboard() { service.set_portal_auth(types::structs::PortalAuth{"g 1", "a b+c", "token"}); }

  CallInsightsService service{[this] {
                                services::ServiceTable services;
                                services.replaced[services::Service::Dashboard] = url();
                                return services;
                              }(),
                              types::enums::Environment::Production};
};

TEST(CallInsightsService, ListsTheAgentsCalls) {
  Dashboard dashboard;
  dashboard.on("*",
               Reply{.body = R"({"calls":[{"callId":"x"},{"callId":"y","startTime":"1","endTime":"2"}]})"},
               Reply{.body = "{}"});
  const auto calls = dashboard.service.get_call_list(5, kNeverStops);
  ASSERT_EQ(calls->size(), 2);
  EXPECT_EQ(json::debug(calls->front()), R"(CallInfo { call_id: "x", start_time: "", end_time: "" })");
  EXPECT_EQ(json::debug(calls->back()), R"(CallInfo { call_id: "y", start_time: "1", end_time: "2" })");
  EXPECT_TRUE(dashboard.service.get_call_list(0, kNeverStops)->empty());

  EXPECT_EQ(dashboard.requests().front().line(),
            "GET /api/v1/calls/history?groupId=g+1&agentId=a+b%2Bc&pageSize=5&callStatus=Completed");
  EXPECT_EQ(dashboard.requests().front().header("Authorization"), "Bearer token");
}

TEST(CallInsightsService, ReadsTheInsightsOfACall) {
  Dashboard dashboard;
  dashboard.on("*", Reply{.body = R"({"callId":"r","analysisStatus":"Done",
      "metrics":{"callDurationInSeconds":12.9,"agentTalkDurationInSeconds":-0.5,
                 "customerTalkDurationInSeconds":1e30,"ltEngagedDurationInSeconds":-1e30},
      "insights":{"summary":{"value":"s","feedback":{"rating":" 4 ","dislikeReason":" r "}},
                  "actionItems":{"value":["a","b"],"feedback":{"rating":"  "}},"discussionPoints":{}},
      "complianceAlerts":[{"alertType":"t"}]})"},
               Reply{.body = "{}"});
  const auto insights = dashboard.service.get_call_insights("a/b?c", kNeverStops);
  ASSERT_TRUE(insights);
  EXPECT_EQ(dashboard.lines(), std::vector<std::string>{"GET /api/v1/calls/a%2Fb%3Fc?groupId=g+1"});
  EXPECT_EQ(insights->call_id, "r");
  EXPECT_EQ(insights->start_time, std::nullopt);
  EXPECT_EQ(insights->analysis_status, "Done");
  EXPECT_EQ(insights->metrics->call_duration, 12);
  EXPECT_EQ(insights->metrics->agent_talk_duration, 0);
  EXPECT_EQ(insights->metrics->customer_talk_duration, std::numeric_limits<std::int64_t>::max());
  EXPECT_EQ(insights->metrics->lt_engaged_duration, std::numeric_limits<std::int64_t>::min());
  EXPECT_EQ(insights->summary->content, "s");
  EXPECT_EQ(insights->summary->feedback->rating, "4");
  EXPECT_EQ(insights->summary->feedback->reason, " r ");
  EXPECT_THAT(insights->action_items->content, ElementsAre("a", "b"));
  EXPECT_FALSE(insights->action_items->feedback);
  EXPECT_TRUE(insights->discussion_points->discussion_points.empty());
  EXPECT_EQ(insights->additional_comments, std::nullopt);
  EXPECT_EQ(insights->alerts->front().alert_type, "t");

  EXPECT_EQ(json::debug(*dashboard.service.get_call_insights("x", kNeverStops)),
            json::debug(types::structs::InsightsData()));
}

TEST(CallInsightsService, SendsFeedbackOrElseComments) {
  Dashboard dashboard;
  dashboard.on("*", Reply{.status = 204});
  EXPECT_TRUE(dashboard.service.update_call_insights("x", {"c", {{"Summary", "1", "why"}, {"Items", "5"}}},
                                                     kNeverStops));
  EXPECT_TRUE(dashboard.service.update_call_insights("x", {}, kNeverStops));
  EXPECT_EQ(dashboard.wait_for("POST /api/v1/calls/x/feedback").body,
            R"({"groupId":"g 1","feedbacks":[{"feedbackType":"Summary","rating":"1","dislikeReason":"why"},)"
            R"({"feedbackType":"Items","rating":"5","dislikeReason":null}]})");
  EXPECT_EQ(dashboard.wait_for("PATCH /api/v1/calls/x/insights").body,
            R"({"groupId":"g 1","additionalComments":""})");
}

TEST(CallInsightsService, TurnsFailuresIntoUserErrors) {
  Dashboard dashboard;
  const auto error = [&](const Reply& reply) {
    dashboard.on("*", reply);
    return dashboard.service.get_call_list(1, kNeverStops).error();
  };
  EXPECT_EQ(error({.status = 404}), UserError::InvalidCredentials);
  EXPECT_EQ(error({.status = 503}), UserError::ServerDown);
  EXPECT_EQ(error({.status = 409}), UserError(UserError::UnknownError, "Conflict"));
  EXPECT_THAT(error({.body = R"({"calls":[{"startTime":1}]})"}).text(),
              StartsWith("Unknown error:'Failed to parse response body: "));
  EXPECT_THAT(error({.body = R"({"calls":[],"calls":[]})"}).text(),
              AllOf(StartsWith("Unknown error:'Failed to parse response body: duplicate field `calls`"),
                    EndsWith("' occurred")));

  const std::size_t sent = dashboard.requests().size();
  EXPECT_EQ(dashboard.service.update_call_insights("..", {}, kNeverStops).error().detail, "Invalid call id");
  dashboard.service.set_portal_auth(std::nullopt);
  EXPECT_EQ(dashboard.service.get_call_insights("x", kNeverStops).error().text(),
            "Unknown error:'Not authenticated' occurred");
  EXPECT_EQ(dashboard.requests().size(), sent);
}

TEST(CallInsightsService, LogsNothingThatWasSaid) {
  const std::string log = support::log_of([] {
    Dashboard dashboard;
    dashboard.on("*",
                 Reply{.body = R"({"insights":{"summary":{"value":"john"},"actionItems":{"value":["john"]},
        "additionalComments":"john"},"complianceAlerts":[{"alertContent":"john"}]})"});
    EXPECT_TRUE(dashboard.service.get_call_insights("x", kNeverStops));
    dashboard.on("*", Reply{.status = 400, .body = "too short: john"});
    EXPECT_FALSE(dashboard.service.update_call_insights("x", {"john"}, kNeverStops));
  });
  EXPECT_THAT(log, HasSubstr("/api/v1/calls/x/insights failed: 400 Bad Request too short: *"));
  EXPECT_THAT(log, HasSubstr("[INFO ] CallInsightsService: Getting call insights: call_id=x"));
  EXPECT_THAT(log,
              HasSubstr("[DEBUG] CallInsightsService: get_call_insights response: CallInsightsResponse {"));
  EXPECT_THAT(log, Not(HasSubstr("john")));
}

}  // namespace
}  // namespace talvo_sdk::call_insights
