// The names of the model files in use, as the account service wants to hear them.
#pragma once

#include <string>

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

  void SetModelFileName(ModelType type, bool outbound, const std::string& name) {
    if (const Place place = PlaceOf(type, outbound)) this->*place = name;
  }

  std::string GetModelFileName(ModelType type, bool outbound) const {
    const Place place = PlaceOf(type, outbound);
    return place ? this->*place : "";
  }

 private:
  using Place = std::string PackagedModels::*;

  static Place PlaceOf(ModelType type, bool outbound) {
    switch (type) {
      case ModelType::AccentTranslation:
      case ModelType::LanguageTranslation:
        return &PackagedModels::at;
      case ModelType::NoiseCancellation:
        return outbound ? &PackagedModels::nc_outbound : &PackagedModels::nc_inbound;
      case ModelType::SpeechEnhancement:
        return outbound ? &PackagedModels::se_outbound : &PackagedModels::se_inbound;
      default:
        return nullptr;
    }
  }
};

}  // namespace talvo
