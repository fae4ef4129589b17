// A stall may last from one second into the next. So its length is measured where the lead grows again.
#include "audio/converter/stall_memory.h"

#include <algorithm>
#include <functional>

namespace talvo {
namespace {

constexpr std::size_t kSecondsPerEntry = 5;

}  // namespace

void StallMemory::AddSecond(std::ptrdiff_t lead) {
  std::ptrdiff_t& longest = stalls_[seconds_ / kSecondsPerEntry % stalls_.size()];
  if (seconds_ % kSecondsPerEntry == 0) longest = 0;
  longest = std::max(longest, lead - last_);
  before_last_ = last_;
  last_ = lead;
  ++seconds_;
}

std::ptrdiff_t StallMemory::LeastToExpect() const {
  std::array stalls = stalls_;
  const auto third = stalls.begin() + 2;
  std::ranges::nth_element(stalls, third, std::greater());
  return std::min(last_, before_last_) - *third;
}

}  // namespace talvo
