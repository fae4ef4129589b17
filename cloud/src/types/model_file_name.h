// What the name of a model file tells: "AT2.1.4Q.LATAM.US.OV.hdf5" is an accent translation model of version
// 2.1.4 that turns Latin American accents into American ones.
#pragma once

#include <optional>
#include <string_view>

namespace talvo_sdk::types {

// The parts look into the name.
struct ModelFileName {
  std::string_view type_code;      // "AT", "OB-NC", "IB-NC", "SE-ST", "STT" and so on
  std::string_view version;        // "2.1" or "2.1.4"
  std::string_view source_accent;  // "BASE", "AFRME", "LATAM", "IND", or empty with the next one
  std::string_view target_accent;  // "US", "UK"

  // None for any other file.
  static std::optional<ModelFileName> parse(std::string_view name);
};

}  // namespace talvo_sdk::types
