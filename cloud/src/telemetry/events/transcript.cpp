// The JSON of transcripts, and how their words are kept out of the log.
#include "telemetry/events/transcript.h"

#include <fmt/format.h>

#include "utils/json/json.h"

namespace talvo_sdk::telemetry {

json::EnumNames json_names(TranscriptState) {
  static constexpr json::EnumName kNames[] = {{TranscriptState::InProgress, "InProgress"},
                                              {TranscriptState::Completed, "Completed"}};
  return kNames;
}

void Utterance::fields(json::Fields& f) {
  f.required("speaker", speaker);
  f.required("text", text).shown_as_length();
  f.required("startTime", start_time);
  f.required("endTime", end_time);
  f.required("sequenceId", sequence_id);
}

void write_debug(json::DebugText& out, const std::vector<Utterance>& utterances) {
  out.text += fmt::format("<{} utterances>", utterances.size());
}

}  // namespace talvo_sdk::telemetry
