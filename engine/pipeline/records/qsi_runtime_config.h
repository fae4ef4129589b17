// The models that a QSIController works with: their files, and their keys in these files.
//
//   const auto config = QsiRuntimeConfig(logs_dir, settings_of_the_login).WithModelPaths(stt, pii, eoc);
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "talvo/account.h"

namespace talvo {

struct QsiRuntimeConfig {
  QsiRuntimeConfig() = default;
  // Of the login's settings it takes the keys of the two models that find speech.
  QsiRuntimeConfig(std::string logs_directory, const std::optional<QsiConfiguration>& qsi);

  // A copy in which the paths that are given replace the present ones.
  QsiRuntimeConfig WithModelPaths(const std::optional<std::string>& stt,
                                  const std::optional<std::string>& pii,
                                  const std::optional<std::string>& eoc) const;
  // Whether both ask for the same models and the same delay. The directory of the log doesn't count.
  bool Equals(const QsiRuntimeConfig& other) const;

  std::string logs_dir;        // for the inference library's log; "." when empty
  std::string stt_model_path;  // also holds the models that find speech, punctuate and write numbers
  std::string pii_model_path;
  std::string eoc_model_path;
  std::string vad_render = "st_vad";     // finds speech in what the speaker plays
  std::string vad_capture = "vi_n_vad";  // and in what the microphone hears
  std::string stt_key = "stt";
  std::string pnc_key = "pnc";  // empty: no punctuation
  std::string itn_key = "itn";  // empty: numbers stay words
  std::string pii_key = "pii";
  std::string eoc_key = "eoc";
  std::uint32_t eoc_end_delay_ms = 7000;  // how long an end of call must stand before it is reported
};

}  // namespace talvo
