// The names of the model files in use, as the account service wants to hear them.
#pragma once

#include <string>

#include "common/direction.h"
#include "common/enums.h"

namespace talvo {

// Accent translation has one file for both directions. Language translation has none and shares that place.
// Names for other products are dropped, and read as empty.
struct PackagedModels {
  std::string at;
  std::string nc_inbound;
  std::string nc_outbound;
  std::string se_inbound;
  std::string se_outbound;

  void SetModelFileName(ModelType type, DeviceType side, const std::string& name) {
    if (const Place place = PlaceOf(type, side)) this->*place = name;
  }

  std::string GetModelFileName(ModelType type, DeviceType side) const {
    const Place place = PlaceOf(type, side);
    return place ? this->*place : "";
  }

 private:
  using Place = std::string PackagedModels::*;

  static Place PlaceOf(ModelType type, DeviceType side) {
    switch (type) {
      case ModelType::AccentTranslation:
      case ModelType::LanguageTranslation:
        return &PackagedModels::at;
      case ModelType::NoiseCancellation:
        return IsMic(side) ? &PackagedModels::nc_outbound : &PackagedModels::nc_inbound;
      case ModelType::SpeechEnhancement:
        return IsMic(side) ? &PackagedModels::se_outbound : &PackagedModels::se_inbound;
      default:
        return nullptr;
    }
  }
};

}  // namespace talvo
