// Remembers the stalls of the last three minutes, and tells by them how far the worker may fall behind again.
//
// Its lead over the audio thread is what it has converted less what has been asked for, in samples. A stall of
// either shortens that for a moment, whether anybody hears it or not:
//
//   stalls.AddSecond(lead);  // the least in that second
//   const std::ptrdiff_t worst = stalls.LeastToExpect();
//
// Stalls are expected to be as long as they were at three different times. So a single one, however long, is
// forgotten within seconds. Its length is what the worker catches up afterwards; lost sound doesn't count.
#pragma once

#include <array>
#include <cstddef>

namespace talvo {

class StallMemory {
 public:
  void AddSecond(std::ptrdiff_t lead);
  std::ptrdiff_t LeastToExpect() const;

 private:
  std::ptrdiff_t last_ = 0, before_last_ = 0;  // the leads of two seconds
  std::size_t seconds_ = 0;
  // The longest in each five seconds. A single stall touches two of them at most.
  std::array<std::ptrdiff_t, 36> stalls_{};
};

}  // namespace talvo
