// Segments of a stream whose samples say themselves what the network hears.
#include "speech/speech_segmenter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

#include <fmt/format.h>

namespace talvo::nn {
namespace {

// Runs the segmenter without a real network: each sample carries the decision that Listen reads
// back, so a list of sounds fixes what is heard. Stream feeds such a list in chunks and writes
// onsets and finished segments into one text, which most of the tests check. The last test calls
// Process directly, with networks that fail. The times rest on the default windows: 16 samples in
// a millisecond, windows of 100 ms and hops of 10 ms.
constexpr int kSamplesPerMs = 16;

struct Sound {
  int decision;
  int ms;
};

// Reads the first sample of each hop, so a window of 1600 samples gives ten decisions, and a sound
// that starts inside a hop counts from the next one.
std::vector<int> Listen(const std::vector<float>& window) {
  std::vector<int> decisions;
  for (std::size_t i = 0; i < window.size(); i += 160) decisions.push_back(static_cast<int>(window[i]));
  return decisions;
}

// Plays sounds and writes down what happens, with the length of the stream by then: "onset@1100
// 1000-2000@3100". Decisions are about the sound 40 ms earlier. "!" marks a cut.
class Stream {
 public:
  explicit Stream(SpeechSegmenter& segmenter) : segmenter_(segmenter) {
    // The callback keeps a pointer to this Stream, so the Stream must outlive each later Process
    // call on the segmenter.
    segmenter_.SetOnSpeechDetectedCallback([this] { events_ += fmt::format("onset@{} ", played_ms_); });
  }

  std::string Play(const std::vector<Sound>& sounds, int chunk_ms = 100, bool end = false) {
    std::vector<float> samples;
    for (const Sound& sound : sounds)
      samples.insert(samples.end(), sound.ms * kSamplesPerMs, static_cast<float>(sound.decision));
    for (auto chunk = samples.begin(); chunk != samples.end();) {
      const auto next = chunk + std::min<std::ptrdiff_t>(chunk_ms * kSamplesPerMs, samples.end() - chunk);
      played_ms_ += (next - chunk) / kSamplesPerMs;
      // Only the last chunk carries the end of the stream. The time was moved on before the call,
      // so an onset inside it and the segments it returns bear the same time, the onset first.
      Add(segmenter_.Process({chunk, next}, end && next == samples.end(), Listen));
      most_buffered_ = std::max(most_buffered_, segmenter_.BufferedSamples());
      chunk = next;
    }
    // Empties the text, so each Play returns its own events only, while played_ms_ runs on through
    // later calls and streams.
    return std::exchange(events_, "");
  }

  std::size_t most_buffered() const { return most_buffered_; }

 private:
  void Add(const std::vector<SpeechSegment>& segments) {
    for (const SpeechSegment& segment : segments) {
      events_ +=
          fmt::format("{}-{}{}@{} ", segment.start_ms, segment.end_ms, segment.forced ? "!" : "", played_ms_);
      EXPECT_EQ(segment.samples.size(), (segment.end_ms - segment.start_ms) * kSamplesPerMs);
    }
  }

  SpeechSegmenter& segmenter_;
  std::string events_;
  std::int64_t played_ms_ = 0;
  std::size_t most_buffered_ = 0;
};

TEST(SpeechSegmenter, FindsSegments) {
  using Settings = void (*)(SpeechSegmenter&);
  const Settings usual = [](SpeechSegmenter&) {};
  const Settings short_hold = [](SpeechSegmenter& segmenter) { segmenter.SetOffsetHoldMs(300); };
  const Settings no_cliff = [](SpeechSegmenter& segmenter) { segmenter.SetOffsetHoldCliffMs(0, 0); };
  const Settings limited = [](SpeechSegmenter& segmenter) { segmenter.SetMaxSegmentDurationMs(5000); };
  const Settings limited_without_hold = [](SpeechSegmenter& segmenter) {
    segmenter.SetMaxSegmentDurationMs(5000);
    segmenter.SetOffsetHoldMs(0);
  };
  // In the first case speech starts at 1040 ms, which is position 1000 after the look-ahead, and
  // the window that ends at 1100 reports it. Silence begins at position 2000; the hold of 1000 ms
  // is reached at position 3000, heard at 3040, so the segment comes out at 3100.
  const struct {
    const char* what;
    Settings settings;
    std::vector<Sound> sounds;
    const char* events;
  } cases[] = {
      {"a segment ends where the silence began",
       usual,
       {{0, 1040}, {1, 1000}, {0, 1500}},
       "onset@1100 1000-2000@3100 "},
      {"a shorter hold", short_hold, {{0, 1040}, {1, 1000}, {0, 1500}}, "onset@1100 1000-2000@2400 "},
      {"a short silence is part of it",
       usual,
       {{1, 500}, {0, 990}, {1, 50}, {0, 1500}},
       "onset@100 0-1500@2600 "},
      {"only 1 opens a segment",
       usual,
       {{2, 1000}, {1, 100}, {2, 900}, {0, 1500}},
       "onset@1100 960-1960@3100 "},
      {"a long segment ends at once",
       usual,
       {{1, 15040}, {0, 10}, {1, 50}},
       "onset@100 onset@15100 0-15000@15100 "},
      {"unless told otherwise", no_cliff, {{1, 15040}, {0, 10}, {1, 50}}, "onset@100 "},
      {"cuts", limited, {{1, 10500}}, "onset@100 0-5000!@5000 5000-10000!@10000 "},
      {"silence from before a cut",
       limited,
       {{1, 5000}, {0, 10}, {1, 5090}},
       "onset@100 0-5000!@5000 5000-10000!@10000 "},
      {"silence and new speech from before a cut",
       limited_without_hold,
       {{1, 5000}, {0, 10}, {1, 5090}},
       "onset@100 0-5000!@5000 onset@5100 5000-10000!@10000 "},
  };
  // Each case gets a fresh segmenter, so no settings or sound pass from one case to the next.
  for (const auto& [what, settings, sounds, events] : cases) {
    SpeechSegmenter segmenter;
    settings(segmenter);
    EXPECT_EQ(Stream(segmenter).Play(sounds), events) << what;
  }
}

TEST(SpeechSegmenter, TakesChunksOfAnyLength) {
  // The chunk length changes when events are reported but not where the segment lies, so only its
  // borders are compared.
  for (const int chunk_ms : {1, 99, 100, 101, 4000}) {
    SpeechSegmenter segmenter;
    const std::string events = Stream(segmenter).Play({{0, 1040}, {1, 1000}, {0, 1960}}, chunk_ms);
    EXPECT_THAT(events, testing::HasSubstr(" 1000-2000@")) << chunk_ms;
  }
}

TEST(SpeechSegmenter, FinishesWithTheStreamAndBeginsANewOne) {
  SpeechSegmenter segmenter;
  Stream stream(segmenter);
  // The last 50 ms never fill a window, yet they belong to the segment, because an open segment
  // without silence ends at the last sample received.
  EXPECT_EQ(stream.Play({{1, 1050}}, 100, true), "onset@100 0-1050@1050 ");
  // Segment positions begin at zero again, while the times after "@" go on from 1050. The silence
  // is shorter than the hold, but the end of the stream closes the segment where that silence
  // began.
  EXPECT_EQ(stream.Play({{0, 140}, {1, 500}, {0, 460}}, 100, true), "onset@1250 100-600@2150 ");
  EXPECT_EQ(stream.Play({{0, 500}}, 100, true), "");
  EXPECT_EQ(segmenter.BufferedSamples(), 0);
}

TEST(SpeechSegmenter, KeepsOnlyTheSoundThatItMayNeed) {
  SpeechSegmenter segmenter;
  segmenter.SetMaxSegmentDurationMs(5000);
  Stream stream(segmenter);
  stream.Play({{1, 100'000}});
  // A segment is cut as soon as it reaches 5000 ms, so what stays between calls peaks just below
  // that; the bound leaves room for one more window.
  EXPECT_LE(stream.most_buffered(), 5100 * kSamplesPerMs);
  stream.Play({{0, 5000}});
  // With no segment open, only the 40 ms of look-ahead need to stay.
  EXPECT_LE(segmenter.BufferedSamples(), 100 * kSamplesPerMs);
}

TEST(SpeechSegmenter, SurvivesANetworkThatFails) {
  const std::vector<float> speech(100 * kSamplesPerMs, 1);
  const SpeechSegmenter::Network broken = [](const auto&) -> std::vector<int> {
    throw std::runtime_error("broken");
  };
  const SpeechSegmenter::Network short_answer = [](const auto&) { return std::vector<int>(9); };
  SpeechSegmenter segmenter;
  EXPECT_THROW(segmenter.Process(speech, false, broken), std::runtime_error);
  // Nine decisions cover 1440 of the 1600 samples, so the segmenter's assertion throws before it
  // moves on to the next window.
  EXPECT_THROW(segmenter.Process(speech, false, short_answer), std::logic_error);
  // Both failed calls kept their sound, so this one hears three windows and the segment ends at
  // 300 ms.
  const std::vector<SpeechSegment> segments = segmenter.Process(speech, true, Listen);
  ASSERT_EQ(segments.size(), 1);
  EXPECT_EQ(segments[0].end_ms, 300);

  // The backlog is checked before new samples are added: it grows to 60100 ms, and the next call
  // drops it and starts again with 100 ms.
  for (int i = 0; i < 2000; ++i) {
    EXPECT_THROW(segmenter.Process(speech, false, broken), std::runtime_error);
    ASSERT_LE(segmenter.BufferedSamples(), 61'000 * kSamplesPerMs);
  }
}

}  // namespace
}  // namespace talvo::nn
