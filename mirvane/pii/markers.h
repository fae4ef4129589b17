// Brings markers such as "[<DEL>]", with which a caller parts the segments of a text, through the redaction.
//
// Before it each marker becomes the sentinel "[]", which no rule looks for, and the network's spans are kept
// off the sentinels. After it the markers take their places again. Should a rule have swallowed a sentinel
// all the same, the places are found by comparing the words before and after.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "pii/rules/words.h"

namespace talvo::nn {

struct MaskedText {
  std::string text;
  std::vector<std::string> markers;  // in the order of their sentinels
};

MaskedText mask_markers(std::string_view text);

// What is left of a span without the sentinels in it and the white space around those.
std::vector<Span> SplitAtSentinels(Span span, std::string_view text);

// The redacted text with every marker in it, once and in order. `input` is the text that was masked.
std::string RestoreMarkers(std::string_view redacted, const std::vector<std::string>& markers,
                           const std::string& input);

// `stripped` is the text before the redaction, without its markers; marker i stood after the `wordCounts[i]`
// words of its segment. A marker whose place isn't found goes to the end.
std::string restore_markers_by_alignment(std::string_view stripped, std::string_view redacted,
                                         const std::vector<std::size_t>& wordCounts,
                                         const std::vector<std::string>& markers);

}  // namespace talvo::nn
