// A controller's calls begin and end, and the last words of each are waited for.
#include <exception>
#include <utility>

#include "common/log.h"
#include "pipeline/controller/drainer.h"
#include "pipeline/controller/eoc_end_orchestrator.h"
#include "pipeline/controller/pipeline_handle.h"
#include "pipeline/controller/qsi_controller.h"

namespace talvo {

using pipeline::kListenOnlyTag;

// ---- Calls -----------------------------------------------------------------------------------------------

void QSIController::SetQSIContext(const std::string& context) {
  const std::lock_guard lock(control_mutex_);
  if (context.empty()) {
    EndCall();
    Log().info("QSIController::SetQSIContext context_tag:{} stt_enabled:false", context);
  } else {
    BeginCall(context);
    Log().info("QSIController::SetQSIContext context_tag:{} stt_enabled:true", context);
  }
  listen_only_ = false;
}

void QSIController::BeginCall(const std::string& call_id) {
  Log().debug("QSIController::SetQSIContext starting call '{}' (previous='{}', was_listen_only={})", call_id,
              ContextTag(), listen_only_);
  SetContextTag(call_id);
  // All, since the words that were drained after the end of a call have begun its history anew.
  if (eoc_context_) eoc_context_->ForgetAll();
  if (eoc_orchestrator_) eoc_orchestrator_->DropPending();
  stt_enabled_ = true;
}

void QSIController::EndCall() {
  drain_thread_.reset();
  const std::string ended = ContextTag();
  // The call before it has had its drain. If it had the same id, what is held now belongs to this one.
  if (pii_context_ && !draining_call_id_.empty() && draining_call_id_ != ended)
    pii_context_->Clear(draining_call_id_);
  draining_call_id_ = ended;
  Log().debug(
      "QSIController::SetQSIContext ending call '{}', drain_thread joined, starting flush "
      "(was_listen_only={})",
      ended, listen_only_);

  stt_enabled_ = false;
  {
    const std::lock_guard lock(context_mutex_);
    context_tag_.clear();
  }
  if (eoc_context_) eoc_context_->Forget(ended);
  if (eoc_orchestrator_) eoc_orchestrator_->CancelPending(ended, "call_ended");
  FlushPipelines();

  if (!on_drain_ || !pipeline::IsCallId(ended)) return;
  drain_thread_.emplace("TalvoQsiDrainTd",
                        std::bind_front(&QSIController::Drain, this, ended, PipelinesRun()));
}

void QSIController::EnterVadListenMode() {
  const std::lock_guard lock(control_mutex_);
  if (!initialized_) return Log().debug("QSIController::EnterVadListenMode: not initialized, skipping");
  if (listen_only_) return Log().debug("QSIController::EnterVadListenMode: already in listen mode");
  Log().info("QSIController::EnterVadListenMode entry");
  drain_thread_.reset();
  SetContextTag(std::string(kListenOnlyTag));
  listen_only_ = true;
  stt_enabled_ = true;
  Log().info("QSIController::EnterVadListenMode active (tag='{}')", kListenOnlyTag);
}

// The controller's own tag comes first: a drain that has timed out resets the pipelines only while that is
// empty, and so never after they have got the new one.
void QSIController::SetContextTag(const std::string& tag) {
  {
    const std::lock_guard lock(context_mutex_);
    context_tag_ = tag;
  }
  for (const auto& handle : pipelines_) handle->SetContextTag(tag);
}

std::string QSIController::ContextTag() const {
  const std::lock_guard lock(context_mutex_);
  return context_tag_;
}

void QSIController::ResetPipeline(DeviceType device) {
  const std::lock_guard lock(control_mutex_);
  PipelineHandle* const handle = HandleOf(device);
  if (!handle) return;
  Log().info("QSIController::ResetPipeline device_type:{}", static_cast<int>(device));
  handle->ResetPipeline();
}

// ---- The last words --------------------------------------------------------------------------------------

bool QSIController::WaitForDrain(std::chrono::milliseconds timeout) {
  const std::lock_guard lock(control_mutex_);
  return AwaitLastTranscripts(draining_call_id_, timeout);
}

bool QSIController::AwaitLastTranscripts(const std::string& call_id, std::chrono::milliseconds timeout) {
  return Drainer(pipelines_, pii_context_.get(), timeout, abandon_.get_token()).Await(call_id);
}

// The drain thread. Pipelines that didn't run when the call ended have nothing of it, and must be left alone:
// they may just be being built.
void QSIController::Drain(const std::string& call_id, bool pipelines_run) {
  Log().debug("QSIController drain thread started for call_id:'{}'", call_id);
  try {
    if (!pipelines_run || AwaitLastTranscripts(call_id, timing_.drain)) {
      Log().info("QSIController drain complete call_id:'{}'", call_id);
    } else if (!IsAbandoned()) {
      ResetAfterTimeout(call_id);
    }
  } catch (const std::exception& error) {
    Log().error("QSIController drain failed for call_id:'{}': {}", call_id, error.what());
  }
  OnDrained(call_id);
}

void QSIController::ResetAfterTimeout(const std::string& call_id) {
  const std::lock_guard lock(context_mutex_);
  if (!context_tag_.empty())
    return Log().warn("QSIController drain timeout for call_id:'{}', new call active -- skipping reset",
                      call_id);
  Log().warn("QSIController drain timeout for call_id:'{}', resetting pipelines", call_id);
  for (const auto& handle : pipelines_) handle->ResetPipeline();
}

}  // namespace talvo
