// Voice-activity settings, from the document in a model file to samples.
#include "speech/vad_metadata.h"

#include <gtest/gtest.h>

namespace talvo::nn {
namespace {

// Takes JSON documents through parse_vad_metadata and WindowsOf and checks the sizes that come
// out. The first test covers defaults, shared members and a model's own entry under the key "k".
// The other two keep the kinds of failure apart: a document that can't be used shows in an empty
// Version, and sizes that can't work show in missing windows.
TEST(VadMetadata, BecomesWindows) {
  const struct {
    std::string document;
    VadWindows windows;
  } cases[] = {
      {R"({"Version": "1"})", {16000, 1600, 160, 40}},
      {R"({"Version": "1", "TotalLookAheadFrames": 3, "BufferSizeReqMultipleMilliSeconds": 20})",
       {16000, 1600, 320, 60}},
      {R"({"Version": "1", "InputSampleRate": 8000, "models": {"k": {"InputSampleRate": 48000}}})",
       {48000, 4800, 480, 40}},
      {R"({"InputSampleRate": 8000, "models": {"other": 1, "k": {"Version": "2"}}})", {8000, 800, 80, 40}},
      {R"({"Version": "1", "models": {"k": null}})", {16000, 1600, 160, 40}},
  };
  for (const auto& [document, expected] : cases) {
    const VadModelMetadata metadata = parse_vad_metadata(document, "k");
    EXPECT_NE(metadata.Version, "") << document;
    const std::optional<VadWindows> windows = WindowsOf(metadata);
    ASSERT_TRUE(windows) << document;
    EXPECT_EQ(windows->rate, expected.rate) << document;
    EXPECT_EQ(windows->length, expected.length) << document;
    EXPECT_EQ(windows->hop, expected.hop) << document;
    EXPECT_EQ(windows->look_ahead_ms, expected.look_ahead_ms) << document;
  }
}

TEST(VadMetadata, WithoutAVersionWhenItCantBeUsed) {
  // The reasons differ: some texts don't parse, some aren't objects, "{}" just has no Version, and
  // the others hold a member or a model entry of the wrong type. One wrong member is enough to
  // lose a Version that was good.
  for (const char* document :
       {"", "{", "[]", "7", "{}", R"({"Version": 1})", R"({"Version": "1", "models": {"k": 7}})",
        R"({"Version": "1", "InputSampleRate": "16000"})", R"({"Version": "1", "InputSampleRate": true})"}) {
    EXPECT_EQ(parse_vad_metadata(document, "k").Version, "") << document;
  }
}

TEST(VadMetadata, RefusesWindowsThatNoNetworkCanUse) {
  // A hop of 30 ms has 480 samples and leaves 160 of the 1600 over. The huge rate and length
  // multiply to 4e18, which still fits in 64 bits and is then refused as too long.
  for (const char* settings :
       {R"("InputSampleRate": 0)", R"("InputSampleRate": -16000)", R"("BufferSizeMilliSeconds": 0)",
        R"("BufferSizeMilliSeconds": 5000)", R"("BufferSizeReqMultipleMilliSeconds": 0)",
        R"("BufferSizeReqMultipleMilliSeconds": 30)",
        R"("InputSampleRate": 2000000000, "BufferSizeMilliSeconds": 2000000000)",
        R"("TotalLookAheadFrames": 2000000000)"}) {
    // The Version plays no part in WindowsOf. A document that failed to parse would give the
    // defaults, which do make windows, so this test passes only if the settings were really read.
    const std::string document = std::string(R"({"Version": "1", )") + settings + "}";
    EXPECT_FALSE(WindowsOf(parse_vad_metadata(document, "k"))) << document;
  }
}

}  // namespace
}  // namespace talvo::nn
