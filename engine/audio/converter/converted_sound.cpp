// First what the worker does, then the audio thread.
#include "audio/converter/converted_sound.h"

#include <algorithm>
#include <limits>

#include "samples/audio_utils.h"

namespace talvo {
namespace {

// What is left out at once.
constexpr int kPieceMs = 10;

// So much stays in any case, and at least one of the host's frames, for threads that are woken a little late.
constexpr int kReserveMs = 20;

// How long a gap lasts at least. Each makes the sound later by its own length, and so gives the worker more
// time for all later blocks. With frames shorter than this there would be many gaps before it has enough.
//
// Say that frames last 2 ms and blocks 20, and that the model takes 5 ms for the first block, 7 for the
// second and 9 for the third. These frames get nothing (-) or sound of the block with that number:
//
//   frame at (from 0 on)     20 22 24 26 28 30 ... 44 46 ... 50 ... 66 68 70 ms
//   with gaps of any length   -  -  1  1  1  1      -  2      2      -  3  3
//   with this one             -  -  -  -  -  1      1  1      2      2  2  3
constexpr int kShortestGapMs = 10;

}  // namespace

void ConvertedSound::Restart(int ms, int rate) {
  rate_ = rate;
  ring_.Reallocate(AudioUtils::SamplesIn(ms, rate));
  pauses_ = {};
  left_out_ = 0;
  missed_ = 0;
  stalls_ = {};
  gap_left_ = 0;
  WatchAnew();
}

// ---- The worker ------------------------------------------------------------------------------------------

bool ConvertedSound::Push(std::span<float> block) {
  const std::size_t left_out = left_out_;
  const std::span<float> heard = LeaveOutPauses(block, std::max(unneeded_.load(), left_out) - left_out);
  if (!ring_.Push(heard)) return false;
  left_out_ = left_out + block.size() - heard.size();
  return true;
}

// What stays moves to the front of the block.
std::span<float> ConvertedSound::LeaveOutPauses(std::span<float> block, std::size_t most) {
  const std::size_t piece_length = std::max<std::size_t>(AudioUtils::SamplesIn(kPieceMs, rate_), 1);
  std::size_t kept = 0;
  for (std::size_t start = 0; start < block.size(); start += piece_length) {
    const std::span<float> piece = block.subspan(start, std::min(piece_length, block.size() - start));
    const bool pause = pauses_.IsPause(piece);
    if (pause && start - kept + piece.size() <= most) continue;
    std::ranges::copy(piece, block.begin() + static_cast<std::ptrdiff_t>(kept));
    kept += piece.size();
  }
  return block.first(kept);
}

// ---- The audio thread ------------------------------------------------------------------------------------

bool ConvertedSound::Pop(std::span<float> out) {
  const bool there = (gap_left_ == 0 || gap_left_ < out.size()) && ring_.Pop(out);
  if (there) {
    gap_left_ = 0;
  } else {
    Miss(out.size());
  }
  Watch(out.size());
  return there;
}

void ConvertedSound::Miss(std::size_t count) {
  if (gap_left_ == 0) gap_left_ = AudioUtils::SamplesIn(kShortestGapMs, rate_);
  gap_left_ -= std::min(gap_left_, count);
  missed_ += count;
  unneeded_ = 0;
}

void ConvertedSound::Drop() {
  ring_.Skip(ring_.Size());
  WatchAnew();
}

void ConvertedSound::Watch(std::size_t count) {
  // In this order: the worker changes them in the other, so no pause counts before what followed it is here.
  const std::size_t left_out = left_out_;
  const std::size_t unheard = left_out + ring_.Size();
  least_lead_ = std::min(least_lead_, static_cast<std::ptrdiff_t>(unheard - missed_));
  longest_frame_ = std::max(longest_frame_, count);
  watched_ += count;
  if (watched_ < static_cast<std::size_t>(rate_)) return;
  stalls_.AddSecond(least_lead_);
  const std::size_t reserve = std::max(longest_frame_, AudioUtils::SamplesIn(kReserveMs, rate_));
  const auto unneeded = stalls_.LeastToExpect() + static_cast<std::ptrdiff_t>(missed_ - reserve);
  WatchAnew();
  unneeded_ = static_cast<std::size_t>(std::max<std::ptrdiff_t>(unneeded, 0));
}

void ConvertedSound::WatchAnew() {
  unneeded_ = 0;
  least_lead_ = std::numeric_limits<std::ptrdiff_t>::max();
  longest_frame_ = 0;
  watched_ = 0;
}

}  // namespace talvo
