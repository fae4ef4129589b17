// The log learns that there was a transcript, and nothing of what it says.
#include "pipeline/stages/stt_callback_sink.h"

#include "common/log.h"
#include "common/time.h"

namespace talvo::pipeline {

void SttCallbackSink::On(TextFrame&& frame) {
  try {
    Log().debug("[ASR {} channel:{} call_id:{} start:{} end:{}] {} bytes",
                frame.partial_ ? "partial" : "final", channel_, frame.tag_,
                Time::FormatUtc(frame.start_time_), Time::FormatUtc(frame.EndTime()), frame.text_.size());
    if (callback_) callback_(frame);
  } catch (...) {  // its text may quote the transcript
    Log().error("SttCallbackSink::On: The transcript callback threw an exception, call_id:{}", frame.tag_);
  }
  ++delivered_count_;
}

}  // namespace talvo::pipeline
