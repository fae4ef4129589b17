// A message names its type, and has its words under a key of that name.
#include "audio/frames/lt_transcript.h"

#include <nlohmann/json.hpp>

#include "common/log.h"

namespace talvo {
namespace {

// Makes a TextFrame of a server's JSON message. ParseLtTranscript reads the type, finds the object
// under that key and has ReadSegments collect its two word lists. A list that is absent or not an
// array comes back empty, and absent fields take defaults, but a field of the wrong JSON type
// throws. Such exceptions end in the log, and the caller gets nothing.
std::vector<TranscriptSegment> ReadSegments(const nlohmann::json& payload, const char* key) {
  std::vector<TranscriptSegment> segments;
  const auto words = payload.find(key);
  if (words == payload.end() || !words->is_array()) return segments;
  for (const nlohmann::json& word : *words)
    segments.push_back({.probability = word.value("probability", 0.0), .text = word.value("word", "")});
  return segments;
}

}  // namespace

std::optional<TextFrame> ParseLtTranscript(const std::string& text) {
  try {
    const nlohmann::json message = nlohmann::json::parse(text);
    const std::string type = message.value("type", "");
    const auto payload = message.find(type);
    // A message like {"type": "translation"} with no object under its type ends here, without a
    // line in the log. The test for end() has to come before payload is read.
    if (type.empty() || payload == message.end() || !payload->is_object()) return std::nullopt;
    // Any other type that has an object under its own name counts as a transcription.
    return TextFrame{
        .type_ = type == "translation" ? TranscriptType::TRANSLATION : TranscriptType::TRANSCRIPTION,
        .transcript_data_ = {.complete = ReadSegments(*payload, "complete"),
                             .partial = ReadSegments(*payload, "partial"),
                             .utterance_idx = payload->value("utterance_idx", 0),
                             .language_code_ = payload->value("lang", "")}};
  } catch (const nlohmann::json::parse_error& error) {
    // Its own text quotes what was said.
    Log().error("ParseLtTranscript: failed to parse transcript: no JSON at byte {}", error.byte);
  } catch (const std::exception& error) {
    Log().error("ParseLtTranscript: failed to parse transcript: {}", error.what());
  }
  return std::nullopt;
}

}  // namespace talvo
