#include "endpoint/calls/transcript_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "endpoint/events/test_fixture.h"

namespace talvo_sdk::endpoint {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Transcripts : testing::Test, TestEndpoint {
  Result publish(const std::string& call_id, const std::string& group_id = "g1") {
    return service.publish_transcripts(group_id, {call_id, "outbound", "hello", "from", "to"});
  }

  TranscriptService service{setup, token};
};

TEST_F(Transcripts, AreNumberedWithinTheirCall) {
  ASSERT_TRUE(publish("c1"));
  ASSERT_TRUE(publish("a/b"));
  ASSERT_TRUE(publish("c1", ""));
  ASSERT_TRUE(service.publish_drain_marker("c1", "", false));
  ASSERT_TRUE(service.publish_drain_marker("c1", "g1", false));

  const std::string first =
      R"({"groupId":"g1","transcriptState":"InProgress","utterances":[)"
      R"({"speaker":"outbound","text":"hello","startTime":"from","endTime":"to","sequenceId":1}]})";
  EXPECT_THAT(delivered("POST /api/v1/calls/a%2Fb/transcripts"), ElementsAre(first));
  EXPECT_THAT(delivered("POST /api/v1/calls/c1/transcripts"),
              ElementsAre(first, R"({"groupId":"g1","transcriptState":"Completed","utterances":[)"
                                 R"({"speaker":"","text":"","startTime":"2025-06-15T00:00:00.000Z",)"
                                 R"("endTime":"2025-06-15T00:00:00.000Z","sequenceId":2}]})"));
}

TEST_F(Transcripts, OfACallWithoutAnAddressAreRefused) {
  EXPECT_FALSE(publish(".."));
  EXPECT_FALSE(service.publish_drain_marker(".", "g1", true));
  ASSERT_TRUE(service.ensure_telemetry_initialized());
  EXPECT_THAT(delivered(), IsEmpty());
}

TEST_F(Transcripts, GoOnCountingAfterAMarkerThatFailed) {
  ASSERT_TRUE(token->set_text(settings.bearer_token));
  server.on("POST *", loopback::Reply{.status = 400}, loopback::Reply{});
  EXPECT_FALSE(service.publish_drain_marker("c1", "g1", true));
  EXPECT_TRUE(service.publish_drain_marker("c1", "g1", true));
  EXPECT_EQ(events("*").at(1)["utterances"][0]["sequenceId"], 2);
}

}  // namespace
}  // namespace talvo_sdk::endpoint
