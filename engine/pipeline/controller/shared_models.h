// The models that a controller works with: speech to text, PII redaction and end of call. It shares each with
// all others that have the same file.
#pragma once

#include <cstdint>
#include <stop_token>

#include "mirvane/mirvane.h"
#include "pipeline/records/qsi_runtime_config.h"
#include "pipeline/stages/model_manager.h"

namespace talvo {

class SharedModels {
 public:
  // Loads what nobody has loaded yet. Throws nn::Exception when the STT file doesn't load, or one of the
  // others is there and doesn't. No load begins once `abandoned` is requested.
  SharedModels(const QsiRuntimeConfig& config, const std::stop_token& abandoned);

  // ---- Null without a model ----

  const SharedModel<nn::ISTT>& Stt() const { return stt_; }
  const SharedModel<nn::IPIIRedaction>& Pii() const { return pii_; }
  const SharedModel<nn::IEOC>& Eoc() const { return eoc_; }

  std::uint32_t SttRate() const { return stt_rate_; }

 private:
  static constexpr std::uint32_t kDefaultSampleRate = 16000;

  void ReadSttRate();

  SharedModel<nn::ISTT> stt_;
  SharedModel<nn::IPIIRedaction> pii_;
  SharedModel<nn::IEOC> eoc_;
  std::uint32_t stt_rate_ = kDefaultSampleRate;
};

}  // namespace talvo
