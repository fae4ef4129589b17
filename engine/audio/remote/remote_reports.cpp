// How the client library's states, texts and JSON become what callbacks get.
#include "audio/remote/remote_reports.h"

#include <nlohmann/json.hpp>
#include <type_traits>
#include <typeinfo>

#include "common/log.h"

namespace talvo {
namespace {

// Hands what the client library reports on to the callbacks that are set at that moment. Each
// On... method logs its news and passes Report a function that makes the event; Report fetches the
// callback, builds the event and catches whatever either of them throws. The counter here is
// raised for as long as a report runs, which lets OnReportingThread tell whether the calling
// thread is inside one. Being a count and not a flag, it stays right when one report sets off
// another on the same thread.
thread_local int reports_on_this_thread = 0;

struct ReportingScope {
  ReportingScope() { ++reports_on_this_thread; }
  ~ReportingScope() { --reports_on_this_thread; }
};

PipelineState LogState(DeviceType device, remote::ProcessorState state, const std::string& reason) {
  const std::string_view name = GetEnumName(device);
  const std::string_view why = reason.empty() ? "unknown" : std::string_view(reason);
  switch (state) {
    case remote::ProcessorState::Connecting:
      Log().info("VoiceConverterRemote [{}]: Connecting to language translation service...", name);
      return PipelineState::TRYING;
    case remote::ProcessorState::Connected:
      Log().info("VoiceConverterRemote [{}]: Language translation connection established successfully", name);
      return PipelineState::RUNNING;
    case remote::ProcessorState::Failed:
      Log().error("VoiceConverterRemote [{}]: Language translation connection failed - reason: {}", name,
                  why);
      return PipelineState::NOT_RUNNING;
    case remote::ProcessorState::Disconnected:
      Log().warn("VoiceConverterRemote [{}]: Language translation connection disconnected - reason: {}", name,
                 why);
      return PipelineState::NOT_RUNNING;
  }
  // Reached only by a value outside the four cases, as each of them returns. The number is logged
  // because there is no name for it.
  Log().info(
      "VoiceConverterRemote [{}]: ProcessorState changed to: {}, reason: {}, mapped to PipelineState: {}",
      name, static_cast<int>(state), reason, GetEnumName(PipelineState::UNKNOWN));
  return PipelineState::UNKNOWN;
}

}  // namespace

bool RemoteReports::OnReportingThread() {
  return reports_on_this_thread > 0;
}

template <typename Callback, typename MakeEvent>
void RemoteReports::Report(const char* kind, Callback ConverterCallbacks::*which,
                           const MakeEvent& make_event) {
  const ReportingScope scope;
  Callback callback;
  {
    const std::lock_guard lock(mutex_);
    // Copied under the lock but called without it. A callback may thus call SetCallbacks without
    // blocking on this mutex, and replacing the callbacks doesn't destroy the one that is running.
    // In return, an old callback can still be running, or even start, after SetCallbacks has
    // returned.
    callback = callbacks_.*which;
  }
  if (!callback) return;
  try {
    // The event is made inside the try block and only when somebody listens. JSON that can't be
    // parsed therefore ends as a log line, and isn't parsed at all without a callback.
    callback(make_event(), device_);
  } catch (const std::exception& error) {
    // What is thrown over a transcript may quote it.
    constexpr bool kSpoken = std::is_same_v<Callback, decltype(ConverterCallbacks::transcript)>;
    // For transcripts only the type of the exception is logged. The choice goes by the callback's
    // type, so another callback with the same signature type would be treated alike.
    Log().error("VoiceConverterRemote: Exception in {} callback: {}", kind,
                kSpoken ? typeid(error).name() : error.what());
  } catch (...) {
    Log().error("VoiceConverterRemote: Unknown exception in {} callback", kind);
  }
}

void RemoteReports::OnState(remote::ProcessorState state, const std::string& reason) {
  // Logged before Report looks for a callback, so a change of state leaves a trace even when
  // nobody listens.
  const PipelineState mapped = LogState(device_, state, reason);
  Report("external", &ConverterCallbacks::pipeline_state, [&] { return mapped; });
}

void RemoteReports::ReportFailure() {
  Report("external", &ConverterCallbacks::pipeline_state, [] { return PipelineState::NOT_RUNNING; });
}

void RemoteReports::SetCallbacks(ConverterCallbacks callbacks) {
  const std::lock_guard lock(mutex_);
  callbacks_ = std::move(callbacks);
}

void RemoteReports::OnTranscript(const std::string& text) {
  Log().debug("[RemoteSDK] Transcript received device={} len={}", GetEnumName(device_), text.size());
  // The explicit return type hands on a reference; without it the lambda would return a copy of
  // the text.
  Report("transcript", &ConverterCallbacks::transcript, [&]() -> const std::string& { return text; });
}

void RemoteReports::OnLanguageRoute(const std::string& json) {
  Log().info("[RemoteSDK] *** LANGUAGE_ROUTE_CHOSEN arrived device={} data={}", GetEnumName(device_), json);
  Report("language_route", &ConverterCallbacks::language_route, [&] {
    // Malformed JSON or a missing outer key throws, and Report catches it, so the callback isn't
    // called. A missing inner field takes its default instead, while one of the wrong type throws
    // too.
    const nlohmann::json route = nlohmann::json::parse(json).at("language_route_chosen");
    return LanguageRouteData{.lang_in = route.value("lang_in", ""),
                             .lang_out = route.value("lang_out", ""),
                             .utterance_idx = route.value("utterance_idx", 0),
                             .is_final = route.value("is_final", false)};
  });
}

void RemoteReports::OnSpeechLatency(const std::string& json) {
  Log().info("[RemoteSDK] *** SPEECH_LATENCY arrived device={} data={}", GetEnumName(device_), json);
  Report("speech_latency", &ConverterCallbacks::speech_latency, [&] {
    // The same rules as for the language route: an empty speech_latency object still gives an
    // event, with all its fields at zero.
    const nlohmann::json latency = nlohmann::json::parse(json).at("speech_latency");
    return SpeechLatencyData{.utterance_idx = latency.value("utterance_idx", 0),
                             .ttfs_ms = latency.value("ttfs_ms", 0.0F),
                             .tals_ms = latency.value("tals_ms", 0.0F)};
  });
}

}  // namespace talvo
