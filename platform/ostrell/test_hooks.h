// What tests can see and do behind the client library's back. Only the stand-in has these.
#pragma once

#include <string>

#include "ostrell/remote_sdk.h"

namespace talvo::remote::test {

// How the newest session was asked for, whether or not it was opened.
OSTRELL_API AudioParams LastAudioParams();

// The next session isn't opened.
OSTRELL_API void RefuseNextSession();

// Sends a report of the newest open session. The session's own thread delivers it soon.
OSTRELL_API void ReportState(ProcessorState state, std::string reason = "");
OSTRELL_API void ReportTranscript(std::string text);
OSTRELL_API void ReportLanguageRoute(std::string text);
OSTRELL_API void ReportSpeechLatency(std::string text);

}  // namespace talvo::remote::test
