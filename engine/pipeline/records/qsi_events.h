// What a QSIController reports to its owner. A direction is "outbound" for the microphone, the agent's side,
// and "inbound" for the speaker. Times are written by Time::FormatUtc.
#pragma once

#include <cstdint>
#include <string>

namespace talvo {

// One turn of speech in words.
struct QSITranscriptEvent {
  std::string call_id;
  std::string direction;
  std::string text;             // redacted, unless the controller has no model for that
  std::string unredacted_text;  // empty without such a model
  std::string start_time;
  std::string end_time;
  std::int32_t utterance_idx = 0;  // counts a controller's transcripts from 0, over all calls and directions
};

// Speech begins or ends.
struct QSIVadEvent {
  std::string call_id;  // empty in listen mode
  std::string direction;
  std::string event;  // "start" or "end"
  std::string time;
};

enum class EocKind : std::int32_t {
  Transfer = 0,   // the agent hands the call over
  Voicemail = 1,  // an answering machine took it
  CleanEoc = 2,   // the conversation is over
};

// The words of a call say that it has ended, and nothing has contradicted them for a while.
struct QSIEocEvent {
  std::string call_id;
  EocKind kind = EocKind::CleanEoc;
};

}  // namespace talvo
