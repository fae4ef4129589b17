// How a QsiRuntimeConfig is put together and compared.
#include "pipeline/records/qsi_runtime_config.h"

#include <tuple>
#include <utility>

namespace talvo {

QsiRuntimeConfig::QsiRuntimeConfig(std::string logs_directory, const std::optional<QsiConfiguration>& qsi)
    : logs_dir(std::move(logs_directory)) {
  if (!qsi) return;
  // The default gives way to any value that is present, even an empty string. Only a missing one
  // keeps it.
  vad_render = qsi->inbound_model_parameters.value_or(vad_render);
  vad_capture = qsi->outbound_model_parameters.value_or(vad_capture);
}

QsiRuntimeConfig QsiRuntimeConfig::WithModelPaths(const std::optional<std::string>& stt,
                                                  const std::optional<std::string>& pii,
                                                  const std::optional<std::string>& eoc) const {
  // Works on a copy, so `*this` stays as it was and calls can be chained: a later call replaces
  // only the paths it is given.
  QsiRuntimeConfig config = *this;
  config.stt_model_path = stt.value_or(stt_model_path);
  config.pii_model_path = pii.value_or(pii_model_path);
  config.eoc_model_path = eoc.value_or(eoc_model_path);
  return config;
}

bool QsiRuntimeConfig::Equals(const QsiRuntimeConfig& other) const {
  const auto what_counts = [](const QsiRuntimeConfig& c) {
    // Ties references, so nothing is copied for the comparison. A new field has no effect on
    // Equals() until it is added here, and two configurations that differ only in it would pass
    // for the same.
    return std::tie(c.stt_model_path, c.pii_model_path, c.eoc_model_path, c.vad_render, c.vad_capture,
                    c.stt_key, c.pnc_key, c.itn_key, c.pii_key, c.eoc_key, c.eoc_end_delay_ms);
  };
  return what_counts(*this) == what_counts(other);
}

}  // namespace talvo
