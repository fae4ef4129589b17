// What a model file says about its voice-activity network.
#pragma once

#include <optional>
#include <string>

#include <nlohmann/json_fwd.hpp>

#include "speech/speech_segmenter.h"

namespace talvo::nn {

// Named as in the file's document "metadata".
struct VadModelMetadata {
  std::string Version;  // empty when the document can't be used
  std::string Algorithm;
  int InputSampleRate = 16000;
  int BufferSizeReqMultipleMilliSeconds = 10;  // one hop
  int BufferSizeMilliSeconds = 100;            // one window
  int TotalLookAheadFrames = 0;                // in hops
  int MinSilenceFrames = 0;
};

// Absent members leave their fields as they are; a member of another type throws.
void from_json(const nlohmann::json& document, VadModelMetadata& metadata);

// What the document says about this model: its entry in "models" goes before the rest.
VadModelMetadata parse_vad_metadata(const std::string& text, const std::string& modelKey);

// The same in samples; nothing when no network can work that way.
std::optional<VadWindows> WindowsOf(const VadModelMetadata& metadata);

}  // namespace talvo::nn
