// Finds the pauses in speech by their loudness, ten milliseconds or so at a time:
//
//   if (pauses.IsPause(piece)) ...
//
// How quiet a pause is depends on the room and on the model. It is at least 20 dB quieter than the loudest
// speech of the last seconds and no more than 6 dB louder than their quietest moment, or nearly silent beside
// the speech. So soft consonants count as speech, unless they drown in noise. The end of a word dies away
// before a pause begins, and the silence in the middle of a "t" is too short for one.
#pragma once

#include <cstddef>
#include <limits>
#include <span>

namespace talvo {

class PauseFinder {
 public:
  // The pieces of a stream, one after the other.
  bool IsPause(std::span<const float> piece);

 private:
  // As the mean of the squared samples. Both draw near to the present with time.
  float loudest_ = 0;
  float quietest_ = std::numeric_limits<float>::max();
  int quiet_pieces_ = 0;  // in a row
};

}  // namespace talvo
