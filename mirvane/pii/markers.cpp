// See markers.h.
#include "pii/markers.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "mirvane/mirvane.h"
#include "runtime/log.h"
#include "text/ascii.h"
#include "text/pattern.h"

namespace talvo::nn {
namespace {

constexpr std::string_view kSentinel = "[]";

const Pattern& MarkerPattern() {
  static const Pattern& kDelimiterMarkerRe = Pattern::Lasting(R"(\[<[^>]*>\])");
  return kDelimiterMarkerRe;
}

// Nothing when there are fewer sentinels than markers.
std::optional<std::string> ReplaceSentinels(std::string_view rest, const std::vector<std::string>& markers) {
  std::string restored;
  for (const std::string& marker : markers) {
    const std::size_t sentinel = rest.find(kSentinel);
    if (sentinel == std::string_view::npos) return std::nullopt;
    restored += rest.substr(0, sentinel);
    rest.remove_prefix(sentinel + kSentinel.size());
    if (!restored.empty() && !is_space(restored.back())) restored += ' ';
    restored += marker;
    if (!rest.empty() && !is_space(rest.front())) restored += ' ';
  }
  return restored += rest;
}

struct MarkerSplit {
  std::string stripped;                  // the segments with nothing between them
  std::vector<std::size_t> word_counts;  // of each segment; one more than there are markers
};

MarkerSplit split_on_markers(std::string_view text) {
  MarkerSplit split;
  const auto add_segment = [&split](std::string_view segment) {
    split.stripped += segment;
    split.word_counts.push_back(tokenize_words(segment).size());
  };
  std::size_t done = 0;
  for (const Pattern::Match& marker : MarkerPattern().FindAll(text)) {
    add_segment(Span{done, marker.Start()}.In(text));
    done = marker.End();
  }
  add_segment(text.substr(done));
  return split;
}

// Walks through the words of a text and of its redacted form side by side, and notes where in the latter each
// segment ends. A run of tags stands for as many words as it takes until the words after it come up again.
class Alignment {
 public:
  Alignment(std::string_view source, std::string_view redacted, const std::vector<std::size_t>& word_counts)
      : source_(source), redacted_(redacted), word_counts_(word_counts) {}

  // Offsets into the redacted text, never decreasing. Those that weren't found are missing.
  std::vector<std::size_t> SegmentEnds() && {
    EndEmptySegments(written_.empty() ? redacted_.size() : written_[0].start);
    while (next_spoken_ < spoken_.size() && next_written_ < written_.size() && !AllEnded()) {
      if (Spoken(next_spoken_) != Written(next_written_) && IsTag(next_written_)) {
        PassTags();
      } else {
        ++next_written_;
        PassSpokenWord();
      }
    }
    return std::move(ends_);
  }

 private:
  static constexpr std::size_t kAnchors = 3;  // so many words after tags must come up again

  std::string_view Spoken(std::size_t i) const { return spoken_[i].In(source_); }
  std::string_view Written(std::size_t i) const { return written_[i].In(redacted_); }
  bool AllEnded() const { return ends_.size() >= word_counts_.size(); }

  bool IsTag(std::size_t i) const {
    const std::string_view word = Written(i);
    return word.size() >= 3 && word.starts_with('[') && word.ends_with(']');
  }

  void PassTags() {
    while (next_written_ < written_.size() && IsTag(next_written_)) ++next_written_;
    while (next_spoken_ < spoken_.size() && !AnchorsComeNext()) PassSpokenWord();
  }

  // Tags at the end of the text have no anchors, and stand for all words that are left.
  bool AnchorsComeNext() const {
    for (std::size_t i = 0; i < kAnchors; ++i) {
      if (next_written_ + i == written_.size() || IsTag(next_written_ + i)) return i > 0;
      if (next_spoken_ + i == spoken_.size() || Spoken(next_spoken_ + i) != Written(next_written_ + i))
        return false;
    }
    return true;
  }

  void PassSpokenWord() {
    ++next_spoken_;
    if (AllEnded() || ++words_in_segment_ < word_counts_[ends_.size()]) return;
    words_in_segment_ = 0;
    ends_.push_back(GapBeforeNextWritten());
    EndEmptySegments(ends_.back());
  }

  void EndEmptySegments(std::size_t offset) {
    while (!AllEnded() && word_counts_[ends_.size()] == 0) ends_.push_back(offset);
  }

  // The middle of the white space there. At least one word has been passed.
  std::size_t GapBeforeNextWritten() const {
    if (next_written_ == written_.size()) return redacted_.size();
    return (written_[next_written_ - 1].end + written_[next_written_].start) / 2;
  }

  const std::string_view source_;
  const std::string_view redacted_;
  const std::vector<std::size_t>& word_counts_;
  const std::vector<Span> spoken_ = tokenize_words(source_);
  const std::vector<Span> written_ = tokenize_words(redacted_);
  std::size_t next_spoken_ = 0;
  std::size_t next_written_ = 0;
  std::size_t words_in_segment_ = 0;
  std::vector<std::size_t> ends_;  // its size is the number of the current segment
};

}  // namespace

MaskedText mask_markers(std::string_view text) {
  MaskedText masked;
  masked.text = MarkerPattern().ReplaceEach(text, [&masked](const Pattern::Match& marker) {
    masked.markers.emplace_back(marker.Text());
    return std::string(kSentinel);
  });
  return masked;
}

std::vector<Span> SplitAtSentinels(Span span, std::string_view text) {
  std::vector<Span> parts;
  // A span may begin with the second byte of a sentinel.
  std::size_t sentinel = text.find(kSentinel, std::max<std::size_t>(span.start, 1) - 1);
  for (; sentinel < span.end; sentinel = text.find(kSentinel, span.start)) {
    Span left{span.start, sentinel};
    while (left.start < left.end && is_space(text[left.end - 1])) --left.end;
    if (left.start < left.end) parts.push_back(left);
    span.start = sentinel + kSentinel.size();
    while (span.start < span.end && is_space(text[span.start])) ++span.start;
  }
  if (span.start < span.end) parts.push_back(span);
  return parts;
}

std::string RestoreMarkers(std::string_view redacted, const std::vector<std::string>& markers,
                           const std::string& input) {
  if (std::optional<std::string> restored = ReplaceSentinels(redacted, markers)) return *std::move(restored);
  LogWarning("PII: sentinel [] consumed by model/postprocessor, falling back to word-count alignment");
  // Nothing tells which markers the other sentinels stand for. They go, or they would stay in the transcript.
  std::string words(redacted);
  while (ReplaceFirst(words, kSentinel, "")) continue;
  const MarkerSplit split = split_on_markers(normalize_pii_input(input));
  return restore_markers_by_alignment(split.stripped, words, split.word_counts, markers);
}

std::string restore_markers_by_alignment(std::string_view stripped, std::string_view redacted,
                                         const std::vector<std::size_t>& wordCounts,
                                         const std::vector<std::string>& markers) {
  std::vector<std::size_t> places = Alignment(stripped, redacted, wordCounts).SegmentEnds();
  places.resize(markers.size(), redacted.size());
  std::string restored;
  std::size_t copied = 0;
  for (std::size_t i = 0; i < markers.size(); ++i) {
    restored.append(Span{copied, places[i]}.In(redacted)).append(markers[i]);
    copied = places[i];
  }
  return restored += redacted.substr(copied);
}

}  // namespace talvo::nn
