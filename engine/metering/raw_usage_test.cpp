// Durations, the rows of a report, and that no usage is lost when a stream ends.
#include "metering/raw_usage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/short_names.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;

TEST(RawUsage, AddsUpMicrosecondsPerProduct) {
  RawUsageTracker tracker;
  const auto usage = tracker.RegisterStream("stream", "feature", "parent");
  EXPECT_THAT(tracker.Snapshot(), IsEmpty());
  usage->Add(kNc, 320, 16000);
  usage->Add(kNc, 1, 48000);  // 20.8
  usage->Add(kAt, 441, 44100);
  usage->Add(kAt, 0, 16000);
  usage->Add(kAt, 320, 0);
  usage->Add(ModelType::Unknown, 320, 16000);
  usage->Add(static_cast<ModelType>(-1), 320, 16000);
  EXPECT_THAT(tracker.Snapshot(), ElementsAre(FieldsAre("stream", "feature", "parent", kAt, 10'000, false),
                                              FieldsAre("stream", "feature", "parent", kNc, 20'021, false)));
  EXPECT_EQ(RawModelCode(kAt), "at");
  EXPECT_EQ(RawModelCode(ModelType::EOC), "eoc");
  EXPECT_EQ(RawModelCode(ModelType::Unknown), "");
}

TEST(RawUsage, ReportsTheLastTotalBeforeItForgetsAStream) {
  RawUsageTracker tracker;
  const auto usage = tracker.RegisterStream("stream", "", "");
  usage->Add(kNc, 16000, 16000);
  tracker.Snapshot();
  usage->Add(kNc, 16000, 16000);
  usage->ended = true;
  tracker.PurgeEnded();
  EXPECT_THAT(tracker.Snapshot(), ElementsAre(FieldsAre("stream", "", "", kNc, 2'000'000, true)));
  tracker.PurgeEnded();
  EXPECT_THAT(tracker.Snapshot(), IsEmpty());
}

TEST(RawUsage, KeepsTheNewestStreamOfAName) {
  RawUsageTracker tracker;
  const auto first = tracker.RegisterStream("stream", "first", ""),
             second = tracker.RegisterStream("stream", "second", "");
  first->Add(kNc, 1, 1);
  second->Add(kNc, 2, 1);
  EXPECT_THAT(tracker.Snapshot(), ElementsAre(FieldsAre("stream", "second", "", kNc, 2'000'000, false)));
}

}  // namespace
}  // namespace talvo
