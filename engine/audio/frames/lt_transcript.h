// Reads the transcripts of language translation, as the servers write them.
#pragma once

#include <optional>
#include <string>

#include "talvo/processor.h"

namespace talvo {

// Nothing when the text is no transcript.
std::optional<TextFrame> ParseLtTranscript(const std::string& text);

}  // namespace talvo
