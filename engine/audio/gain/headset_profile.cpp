// Three steps of sensitivity, and their limits.
#include "audio/gain/headset_profile.h"

#include <fmt/format.h>

namespace talvo {
namespace {

// Turns a volume into a baseline, and the baseline into a clipping limit and a profile; these
// bounds belong to the lower step. A volume of 0.29 gives -5, a limit of -13 and the Extreme
// profile, while 0.3 gives -2, -9 and Very High.
constexpr float kExtremeUpTo = -4;
constexpr float kVeryHighUpTo = -2;

}  // namespace

float detectHeadsetdBSensitivity(float volume) {
  if (volume <= 0) return -1;  // the volume isn't known
  if (volume < 0.3F) return -5;
  return volume < 0.5F ? -2 : 0;
}

float calculateDynamicClippingLimit(float baseline) {
  if (baseline <= kExtremeUpTo) return -13;
  if (baseline <= kVeryHighUpTo) return -9;
  return baseline <= 0 ? -5 : -3;
}

HeadsetdBProfile getHeadsetdBProfile(float baseline) {
  const auto describe = [&](const char* degree) {
    return fmt::format("Dynamic {} Sensitivity ({:f}dB baseline)", degree, baseline);
  };
  if (baseline <= kExtremeUpTo) return {-8, -6, -5, describe("Extreme")};
  if (baseline <= kVeryHighUpTo) return {-6, -3, -3, describe("Very High")};
  return {-5, -3, -3, describe("High")};
}

}  // namespace talvo
