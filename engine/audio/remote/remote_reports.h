// Carries what a session on the servers reports to whom it concerns.
//
// The client library calls the On... functions on threads of its own. The object is shared with the library's
// callbacks and knows nothing of its converter, so a report that comes late finds it alive.
#pragma once

#include <mutex>
#include <string>

#include "audio/converter/voice_converter.h"
#include "ostrell/remote_sdk.h"

namespace talvo {

class RemoteReports {
 public:
  explicit RemoteReports(DeviceType device) : device_(device) {}

  void SetCallbacks(ConverterCallbacks callbacks);

  void OnState(remote::ProcessorState state, const std::string& reason);
  void OnTranscript(const std::string& text);
  void OnLanguageRoute(const std::string& json);
  void OnSpeechLatency(const std::string& json);

  // No session could be opened.
  void ReportFailure();

  // Whether the caller was called by a report.
  static bool OnReportingThread();

 private:
  // Calls what is registered, without the lock and safe from what it throws.
  template <typename Callback, typename MakeEvent>
  void Report(const char* kind, Callback ConverterCallbacks::*which, const MakeEvent& make_event);

  const DeviceType device_;
  std::mutex mutex_;
  ConverterCallbacks callbacks_;
};

}  // namespace talvo
