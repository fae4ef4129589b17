// From a turn to the model's decision, and from that to a candidate.
#include "pipeline/stages/eoc_processor.h"

#include <exception>
#include <utility>

#include "common/log.h"

namespace talvo::pipeline {
namespace {

using Transfer = nn::TransferMatch::Hit;

// Several hits share a rule, so the rule alone doesn't tell an accepted transfer from a declined
// one: both are "T4", and `cancel` makes the difference. ClassifyEocDecision() asks only for hits
// other than None, so the empty string doesn't reach a candidate.
const char* RuleOf(Transfer hit) {
  switch (hit) {
    case Transfer::T1_Commit:
      return "T1";
    case Transfer::T2_VerbCommit:
    case Transfer::T2_Subordinate:
      return "T2";
    case Transfer::T3_StayOnLine:
      return "T3";
    case Transfer::T4_PermissionAsk:
    case Transfer::T4_Accept:
    case Transfer::T4_Decline:
      return "T4";
    case Transfer::None:
      break;
  }
  return "";
}

// A result that isn't ok and an exception both end as no decision, so a missing or failing model
// doesn't cost the caller the utterance. Only the exception is logged.
std::optional<nn::EOCDecision> Evaluate(ModelManager<nn::IEOC>& shared,
                                        const std::vector<nn::EOCUtterance>& past,
                                        const nn::EOCUtterance& utterance) {
  try {
    const nn::Result<nn::EOCDecision> decision =
        shared.Execute([&](nn::IEOC& model) { return model.Evaluate(past, utterance, {}); });
    if (decision.ok()) return decision.value();
  } catch (const std::exception& error) {
    Log().debug("EocCallContext: EOC unavailable during utterance: {}", error.what());
  }
  return std::nullopt;
}

}  // namespace

// The first sign that is found decides. A decision with a voicemail hit, a transfer hit and
// `end_of_call` all at once becomes "VM", and its probability stays 0 because only the last branch
// copies it.
std::optional<EocCandidate> ClassifyEocDecision(const nn::EOCDecision& decision, const std::string& call_id) {
  if (decision.voicemail != nn::VoicemailMatch::Hit::None)
    return EocCandidate{.call_id = call_id, .kind = EocKind::Voicemail, .rule = "VM"};
  if (decision.transfer != Transfer::None) {
    return EocCandidate{.call_id = call_id,
                        .kind = EocKind::Transfer,
                        .rule = RuleOf(decision.transfer),
                        .cancel = decision.transfer == Transfer::T4_Decline};
  }
  // The model's own verdict counts, not its probability: 0.9 without `end_of_call` gives no
  // candidate.
  if (!decision.end_of_call) return std::nullopt;
  return EocCandidate{.call_id = call_id,
                      .kind = EocKind::CleanEoc,
                      .rule = "eoc_model",
                      .probability = decision.probability};
}

// ---- The calls' histories --------------------------------------------------------------------------------

std::optional<EocCandidate> EocCallContext::OnUtterance(const std::string& call_id,
                                                        nn::EOCUtterance utterance) {
  // PastOf() returns a copy, so the model runs without the lock, and a slow evaluation holds up
  // neither other calls nor Forget(). The utterance is added only afterwards, or it would appear
  // in its own history.
  const std::optional<nn::EOCDecision> decision = Evaluate(*model_, PastOf(call_id), utterance);
  // Happens without a decision too, so a model that is loaded in mid-call finds the earlier
  // utterances.
  AppendPast(call_id, std::move(utterance));
  return decision ? ClassifyEocDecision(*decision, call_id) : std::nullopt;
}

// A call that isn't known is no error: erase() then does nothing.
void EocCallContext::Forget(const std::string& call_id) {
  const std::lock_guard lock(mutex_);
  calls_.erase(call_id);
}

void EocCallContext::ForgetAll() {
  const std::lock_guard lock(mutex_);
  calls_.clear();
}

std::vector<nn::EOCUtterance> EocCallContext::PastOf(const std::string& call_id) {
  const std::lock_guard lock(mutex_);
  // Creates an empty history for a call that is seen for the first time.
  const std::deque<nn::EOCUtterance>& past = calls_[call_id].past_;
  return {past.begin(), past.end()};
}

void EocCallContext::AppendPast(const std::string& call_id, nn::EOCUtterance utterance) {
  const std::lock_guard lock(mutex_);
  std::deque<nn::EOCUtterance>& past = calls_[call_id].past_;
  past.push_back(std::move(utterance));
  // One utterance is added at a time, so removing one is enough to keep the limit: the 65th pushes
  // out the first.
  if (past.size() > kMaxPastUtterances) past.pop_front();
}

// ---- The stage -------------------------------------------------------------------------------------------

EocProcessor::EocProcessor(std::shared_ptr<EocCallContext> context, bool is_agent,
                           std::function<void(const EocCandidate&)> on_candidate)
    : AsyncQueueProcessor("TalvoQsiEocTd"),
      context_(std::move(context)),
      is_agent_(is_agent),
      on_candidate_(std::move(on_candidate)) {}

void EocProcessor::Process(TextFrame&& frame) {
  // What is refused here is neither judged nor remembered, so partial texts don't fill the history
  // with pieces of a turn. Without a callback nobody would hear of a candidate, and the model
  // isn't asked at all.
  if (frame.partial_ || frame.text_.empty() || !IsCallId(frame.tag_) || !on_candidate_) return;
  const nn::EOCChannel channel = is_agent_ ? nn::EOCChannel::Agent : nn::EOCChannel::Customer;
  // The time of an utterance is the end of its turn, not the beginning.
  const auto candidate = context_->OnUtterance(frame.tag_, {frame.text_, channel, frame.EndTime()});
  // The context has released its lock by now, so the callback may itself call Forget().
  if (candidate) on_candidate_(*candidate);
}

}  // namespace talvo::pipeline
