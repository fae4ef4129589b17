// One controller's share in the three models that the process has once: speech to text, PII redaction and end
// of call. A model that it loads replaces the one before for everybody, and stays until the last share is
// gone.
#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>

#include "mirvane/mirvane.h"
#include "pipeline/records/qsi_runtime_config.h"
#include "pipeline/stages/model_manager.h"

namespace talvo {

class SharedModels {
 public:
  // Throws nn::Exception when the STT file doesn't load, or one of the others is there and doesn't. Where
  // there is no file, a model that somebody else has loaded serves. No load begins once `abandoned` is
  // requested.
  SharedModels(const QsiRuntimeConfig& config, const std::stop_token& abandoned);

  bool HasStt() const { return stt_.has_value(); }
  bool HasPii() const { return pii_.has_value(); }
  bool HasEoc() const { return eoc_.has_value(); }
  std::uint32_t SttRate() const { return stt_rate_; }

 private:
  static constexpr std::uint32_t kDefaultSampleRate = 16000;

  // Counts as a user of a holder as long as it lives.
  template <typename T>
  struct Use {
    Use() { holder.AddUser(); }
    ~Use() { holder.Unload(); }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

    ModelManager<T>& holder = ModelManager<T>::Instance();
  };

  void LoadStt(const QsiRuntimeConfig& config);
  void LoadPii(const QsiRuntimeConfig& config);
  void LoadEoc(const QsiRuntimeConfig& config);
  void ReadSttRate(nn::ISTT& model);

  std::optional<Use<nn::ISTT>> stt_;
  std::optional<Use<nn::IPIIRedaction>> pii_;
  std::optional<Use<nn::IEOC>> eoc_;
  std::uint32_t stt_rate_ = kDefaultSampleRate;
};

}  // namespace talvo
