// From which level a headset's sound counts as too loud. A microphone that has been turned far down is taken
// for a sensitive one, and gets lower limits.
#pragma once

#include <string>

namespace talvo {

// All in decibels below full scale.
struct HeadsetdBProfile {
  float loud_dbfs = 0;
  float shouting_dbfs = 0;
  float emergency_dbfs = 0;
  std::string description;  // for the log
};

// The baseline, in decibels: from 0 for a usual microphone down to -5.
float detectHeadsetdBSensitivity(float volume);
// The level at which the volume is turned down at once.
float calculateDynamicClippingLimit(float baseline);
HeadsetdBProfile getHeadsetdBProfile(float baseline);

}  // namespace talvo
