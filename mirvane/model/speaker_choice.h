// Chooses the voice that a model with enrolled speakers is loaded with.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include <hdf5.h>

#include "mirvane/mirvane.h"

namespace talvo::nn {

// The embedding out of the file's pool that `speaker` names or resembles most, a random one when it says
// nothing, its own embedding when the pool has none like it. Nothing when there is no choice at all. The file
// keeps a pool for female and one for male voices; "Feminine" in the model key tells which one counts.
std::optional<std::vector<float>> ChooseSpeaker(hid_t file, const std::string& modelKey,
                                                const SpeakerEmbeddingInfo* speaker);

}  // namespace talvo::nn
