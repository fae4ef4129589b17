// Sums and differences of counters that stop at the ends of their range. A wall clock that was set back, or a
// figure from outside, then never turns into years of usage.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace talvo_sdk::endpoint {

constexpr std::uint64_t saturating_add(std::uint64_t a, std::uint64_t b) {
  return a + std::min(b, std::numeric_limits<std::uint64_t>::max() - a);
}

constexpr std::uint64_t saturating_sub(std::uint64_t a, std::uint64_t b) {
  return a - std::min(a, b);
}

}  // namespace talvo_sdk::endpoint
