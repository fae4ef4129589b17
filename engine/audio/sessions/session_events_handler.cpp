// Counts each process's sessions, and tells when the first begins and the last ends.
#include "audio/sessions/session_events_handler.h"

#include <utility>

#include "common/log.h"

namespace talvo {
namespace {

// The tray of these thin clients holds the devices open without being on a call.
bool ShouldProcess(const AudioSessionDetails& report) {
  return report.process_name != "igel-system-tray";
}

}  // namespace

ISessionEventsHandler::ISessionEventsHandler(Dispatcher& dispatcher, std::chrono::milliseconds debounce,
                                             SessionCallback callback)
    : dispatcher_(dispatcher), debounce_(debounce), callback_(std::move(callback)) {}

void ISessionEventsHandler::HandleSessionEvent(const AudioSessionDetails& report) {
  if (!ShouldProcess(report)) return;
  if (report.state == AudioDeviceState::Expired) return HandleExpiredSession(report);
  ProcessSessionHandler& process =
      Side(report.is_mic).processes.try_emplace(report.process_id, dispatcher_).first->second;
  process.debouncer.Invoke([this, &process, report] { ProcessEvent(process, report); }, debounce_);
  Log().debug("SessionEventsHandler::HandleSessionEvent: isMic:{} pid:{} name:{}", report.is_mic,
              report.process_id, report.process_name);
}

void ISessionEventsHandler::ProcessEvent(ProcessSessionHandler& process, const AudioSessionDetails& report) {
  if (report.state == AudioDeviceState::Active) {
    if (process.active_sessions == 0) process.details = report;
    if (++process.active_sessions > 1) return;
    ++Side(report.is_mic).active_count;
  } else {
    if (process.active_sessions == 0 || --process.active_sessions > 0) return;
    --Side(report.is_mic).active_count;
  }
  OnSessionEvent(report);
}

void ISessionEventsHandler::HandleExpiredSession(const AudioSessionDetails& report) {
  Log().info("ISessionEventsHandler::HandleExpiredSession: isMic:{} pid:{} name:{}", report.is_mic,
             report.process_id, report.process_name);
  Forget(Side(report.is_mic), report.process_id);
}

void ISessionEventsHandler::Clear() {
  for (Direction* side : {&microphone_, &speaker_}) {
    while (!side->processes.empty()) Forget(*side, side->processes.begin()->first);
  }
}

// A report that still waits goes with the process's debouncer.
void ISessionEventsHandler::Forget(Direction& side, int process_id) {
  const auto forgotten = side.processes.extract(process_id);
  if (!forgotten || forgotten.mapped().active_sessions == 0) return;
  --side.active_count;
  AudioSessionDetails& details = forgotten.mapped().details;
  details.state = AudioDeviceState::Inactive;
  OnSessionEvent(details);
}

void ISessionEventsHandler::OnSessionEvent(const AudioSessionDetails& changed) {
  if (callback_) callback_(changed, GetActiveCount(changed.is_mic));
}

ISessionEventsHandler::Processes ISessionEventsHandler::GetActiveProcesses(bool is_mic) const {
  Processes active;
  for (const auto& [id, process] : Side(is_mic).processes) {
    if (process.active_sessions > 0) active.emplace(id, process.details);
  }
  return active;
}

}  // namespace talvo
