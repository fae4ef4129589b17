// The steps of a drain.
#include "pipeline/controller/drainer.h"

#include <thread>
#include <utility>

#include "common/log.h"

namespace talvo {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kPollPeriod(5);

}  // namespace

Drainer::Drainer(Pipelines pipelines, pipeline::PiiContext* pii_context, std::chrono::milliseconds timeout,
                 std::stop_token abandoned)
    : pipelines_(pipelines),
      pii_context_(pii_context),
      deadline_(Clock::now() + timeout),
      abandoned_(std::move(abandoned)) {}

// No turn is forced out before those of both directions are in the PII context: they are its context.
bool Drainer::Await(const std::string& call_id) {
  const bool drained = ForEachPipeline(std::bind_front(&Drainer::AwaitTranscribed, this)) &&
                       ForEachPipeline(std::bind_front(&Drainer::AwaitInContext, this)) &&
                       ForEachPipeline(std::bind_front(&Drainer::AwaitDelivered, this));
  if (!drained) return false;
  if (pii_context_) Log().debug("QSIController::WaitForDrain PiiContext flushed for call_id:'{}'", call_id);
  Log().debug("QSIController::WaitForDrain all pipelines drained");
  return true;
}

bool Drainer::AwaitTranscribed(std::size_t index) {
  const PipelineHandle& handle = *pipelines_[index];
  const auto remaining = std::chrono::ceil<std::chrono::milliseconds>(deadline_ - Clock::now());
  if (!handle.Vad().WaitForFlush(remaining, abandoned_)) {
    if (!abandoned_.stop_requested())
      Log().warn("QSIController::WaitForDrain pipeline[{}] VAD flush timeout", index);
    return false;
  }
  const std::uint32_t ends = handle.Vad().EndTurnsSent();
  if (!Poll(index, "STT EndTurn", [&] { return handle.Stt().EndTurnCount() >= ends; })) return false;
  turns_due_[index] = handle.Stt().EmittedCount();
  Log().debug("QSIController::WaitForDrain pipeline[{}] STT drained", index);
  return true;
}

bool Drainer::AwaitInContext(std::size_t index) const {
  return Poll(index, "callback delivery",
              [&] { return pipelines_[index]->TurnsInContext() >= turns_due_[index]; });
}

// The context holds one call at a time, and whichever that is stands in the way of the turns that are due.
bool Drainer::AwaitDelivered(std::size_t index) const {
  const auto done = [&] { return pipelines_[index]->TurnsDone() >= turns_due_[index]; };
  const auto force = [&] { return pii_context_ && pii_context_->TryForceCycle(); };
  if (!Poll(index, "callback delivery", done, force)) return false;
  Log().debug("QSIController::WaitForDrain pipeline[{}] drained", index);
  return true;
}

bool Drainer::ForEachPipeline(const std::function<bool(std::size_t)>& step) const {
  for (std::size_t index = 0; index < pipelines_.size(); ++index)
    if (pipelines_[index]->IsBuilt() && !step(index)) return false;
  return true;
}

// Sleeps between two looks unless `help` has found something to do.
bool Drainer::Poll(std::size_t index, const char* stage, const std::function<bool()>& done,
                   const std::function<bool()>& help) const {
  while (!abandoned_.stop_requested()) {
    if (done()) return true;
    if (Clock::now() >= deadline_) {
      Log().warn("QSIController::WaitForDrain pipeline[{}] {} timeout", index, stage);
      return false;
    }
    if (!help || !help()) std::this_thread::sleep_for(kPollPeriod);
  }
  return false;
}

}  // namespace talvo
