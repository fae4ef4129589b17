// Looks at each turn, before its redaction, for signs that the call is ending: an answering machine, a
// transfer, or a farewell that the end-of-call model recognises. It only proposes an end.
#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "mirvane/mirvane.h"
#include "pipeline/graph/async_processor.h"
#include "pipeline/records/qsi_events.h"
#include "pipeline/stages/model_manager.h"

namespace talvo::pipeline {

struct EocCandidate {
  std::string call_id;
  EocKind kind = EocKind::CleanEoc;
  std::string rule;       // what fired: "VM", "eoc_model", or "T1" to "T4"
  float probability = 0;  // the model's, for CleanEoc
  bool cancel = false;    // withdraws an end in place of proposing one
};

// The phrase matchers go before the model.
std::optional<EocCandidate> ClassifyEocDecision(const nn::EOCDecision& decision, const std::string& call_id);

// What has been said in a call, in both directions. Any thread may use it.
class EocCallContext {
 public:
  explicit EocCallContext(SharedModel<nn::IEOC> model) : model_(std::move(model)) {}

  // Judges an utterance after those before it, and remembers it.
  std::optional<EocCandidate> OnUtterance(const std::string& call_id, nn::EOCUtterance utterance);

  void Forget(const std::string& call_id);
  void ForgetAll();

 private:
  static constexpr std::size_t kMaxPastUtterances = 64;

  struct CallState {
    std::deque<nn::EOCUtterance> past_;  // the oldest first
  };

  std::vector<nn::EOCUtterance> PastOf(const std::string& call_id);
  void AppendPast(const std::string& call_id, nn::EOCUtterance utterance);

  const SharedModel<nn::IEOC> model_;
  std::mutex mutex_;
  std::unordered_map<std::string, CallState> calls_;
};

// Emits nothing.
class EocProcessor final : public AsyncQueueProcessor<TextFrame, TextFrame> {
 public:
  // `on_candidate` is called on the worker.
  EocProcessor(std::shared_ptr<EocCallContext> context, bool is_agent,
               std::function<void(const EocCandidate&)> on_candidate);

 private:
  void Process(TextFrame&& frame) override;

  const std::shared_ptr<EocCallContext> context_;
  const bool is_agent_;
  const std::function<void(const EocCandidate&)> on_candidate_;
};

}  // namespace talvo::pipeline
