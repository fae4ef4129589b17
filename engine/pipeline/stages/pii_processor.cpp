// A turn's way into the PII context and back.
#include "pipeline/stages/pii_processor.h"

#include <utility>

namespace talvo::pipeline {

PiiProcessor::PiiProcessor(std::shared_ptr<PiiContext> context, bool outbound,
                           UnredactedCallback unredacted_callback)
    : AsyncQueueProcessor("TalvoQsiPiiTd"),
      context_(std::move(context)),
      outbound_(outbound),
      unredacted_callback_(std::move(unredacted_callback)) {}

void PiiProcessor::Process(TextFrame&& frame) {
  context_->Queue({.frame_ = std::move(frame),
                   .outbound_ = outbound_,
                   .emit_ = std::bind_front(&PiiProcessor::EmitRedacted, this),
                   .on_cleared_ = [this] { ++dropped_count_; }});
  ++taken_count_;
  context_->RunDueCycles();
}

void PiiProcessor::OnDropped(const Item& item) {
  if (!std::holds_alternative<TextFrame>(item)) return;
  ++taken_count_;
  ++dropped_count_;
}

void PiiProcessor::EmitRedacted(TextFrame&& redacted, const std::string& unredacted) {
  if (unredacted_callback_) unredacted_callback_(redacted.start_time_, unredacted);
  Emit(std::move(redacted));
}

}  // namespace talvo::pipeline
