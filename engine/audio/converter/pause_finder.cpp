// The figures were tried on recorded speech, with and without noise.
#include "audio/converter/pause_finder.h"

#include <algorithm>
#include <numeric>

namespace talvo {
namespace {

// Ratios of power.
constexpr float kSilent = 1e-4F;    // 40 dB below the loudest speech nothing is heard of a room
constexpr float kQuiet = 1e-2F;     // 20 dB below
constexpr float kLikeQuietest = 4;  // 6 dB above
constexpr float kFading = 0.986F;   // in a piece; 6 dB in a second
constexpr int kPiecesBeforePause = 3;

}  // namespace

bool PauseFinder::IsPause(std::span<const float> piece) {
  // Nothing that is heard is louder than 1. A wrong sample that is would make all speech after it look quiet.
  const float power = std::min(
      std::inner_product(piece.begin(), piece.end(), piece.begin(), 0.0F) / static_cast<float>(piece.size()),
      1.0F);
  loudest_ = std::max(loudest_ * kFading, power);
  quietest_ = std::max(std::min(quietest_ / kFading, power), loudest_ * kSilent);
  const bool quiet = power <= std::min(quietest_ * kLikeQuietest, loudest_ * kQuiet);
  quiet_pieces_ = quiet ? std::min(quiet_pieces_ + 1, kPiecesBeforePause + 1) : 0;
  return quiet_pieces_ > kPiecesBeforePause;
}

}  // namespace talvo
