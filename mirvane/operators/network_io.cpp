// See network_io.h.
#include "operators/network_io.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include <fmt/ranges.h>

namespace talvo::nn {
namespace {

// Checks tensor shapes, turns raw network output into matrices, and looks after what changes over
// a stream: states that must stay finite and the silence at its start. Sizes from a file pass
// through CountValues, which holds them to this limit of 67,108,864 values before memory is sized
// by them.
constexpr std::int64_t kMostValues = std::int64_t{1} << 26;

}  // namespace

std::size_t CountValues(std::span<const std::int64_t> shape) {
  std::int64_t count = 1;
  for (const std::int64_t size : shape) {
    // Dividing the limit keeps the product from overflowing: with count at 2^20 and a size of 128,
    // the limit allows 2^19, so it throws. A size of 0 makes the count 0; no dimensions at all
    // give 1.
    if (size < 0 || (size > 0 && count > kMostValues / size))
      throw std::runtime_error("a tensor of the network is too large");
    count *= size;
  }
  return static_cast<std::size_t>(count);
}

void RequireWholeBlock(std::span<const std::int64_t> shape, const PoolMatXf& block) {
  if (CountValues(shape) == block.data.size()) return;
  throw std::runtime_error(fmt::format("the network's input of shape [{}] doesn't take a block of {} values",
                                       fmt::join(shape, ", "), block.data.size()));
}

PoolMatXf ToMatrix(AllocationPool& pool, std::span<const std::int64_t> shape, std::span<const float> values) {
  if (shape.empty()) throw std::runtime_error("the result of the network has no dimension");
  if (shape.size() > 2) shape = shape.subspan(1);
  const auto rows = static_cast<std::uint64_t>(shape.size() == 1 ? 1 : shape[0]);
  const auto cols = static_cast<std::uint64_t>(shape.size() == 1 ? shape[0] : shape[1]);
  // Divides for the same reason, and not by 0 columns. Values beyond rows * cols are left out.
  if (cols > 0 && rows > values.size() / cols)
    throw std::runtime_error("the result of the network has too few values");
  return {rows, cols, pool.take(values.first(rows * cols))};
}

bool AllFinite(std::span<const float> state) {
  // Counted to the end, so that the compiler can look at several at once.
  int others = 0;
  for (const float value : state) others += std::isfinite(value) ? 0 : 1;
  return others == 0;
}

void TrimStart(PoolMatXf& result, std::int32_t& total_trims) {
  if (total_trims <= 0) return;
  // Counted per block, not per row: of 500 trims, a block of 320 columns silences 320 in every row
  // and leaves 180 for the next. The check above keeps a negative number from becoming a huge
  // unsigned one.
  const std::uint64_t trims = std::min<std::uint64_t>(total_trims, result.cols);
  for (std::size_t start = 0; trims > 0 && start < result.data.size(); start += result.cols)
    std::fill_n(result.data.begin() + static_cast<std::ptrdiff_t>(start), trims, 0.0f);
  total_trims -= static_cast<std::int32_t>(trims);
}

}  // namespace talvo::nn
