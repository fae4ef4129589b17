// What was said in a call, as the transcript service takes it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace talvo_sdk::json {
struct DebugText;
struct EnumName;
class Fields;
}  // namespace talvo_sdk::json

namespace talvo_sdk::telemetry {

// Completed: nothing more follows for this call.
enum class TranscriptState : std::uint8_t { InProgress, Completed };
std::span<const json::EnumName> json_names(TranscriptState);

struct Utterance {
  std::string speaker;
  std::string text;
  std::string start_time;
  std::string end_time;
  std::int32_t sequence_id = 0;  // counts the utterances of one call

  void fields(json::Fields& f);
};

// The log shows only how many there are.
void write_debug(json::DebugText& out, const std::vector<Utterance>& utterances);

}  // namespace talvo_sdk::telemetry
