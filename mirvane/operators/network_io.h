// What the operators that run networks have in common.
#pragma once

#include <cstdint>
#include <span>

#include "operators/op.h"

namespace talvo::nn {

// The number of values in a tensor of that shape. Throws std::runtime_error when there are more than any
// sound network has in one: the shape may come from a damaged file.
std::size_t CountValues(std::span<const std::int64_t> shape);

// Throws std::runtime_error unless an input of that shape takes exactly the block. Of one that is too long,
// the back-ends would take the beginning and forget the rest.
void RequireWholeBlock(std::span<const std::int64_t> shape, const PoolMatXf& block);

// The matrix in the output of a network, in a buffer of the pool. One dimension is a row. Of three or more,
// the first is a batch of one and the next two are rows and columns. Throws std::runtime_error when there is
// no dimension, or when there are fewer values than rows and columns need.
PoolMatXf ToMatrix(AllocationPool& pool, std::span<const std::int64_t> shape, std::span<const float> values);

// To be asked about each state that a network gives back. One that is not finite would mostly stay so, and
// the rest of the stream be silent; it has to begin anew.
bool AllFinite(std::span<const float> state);

// Networks need a while until their states have settled: silences the first values of every row and counts
// them off.
void TrimStart(PoolMatXf& result, std::int32_t& total_trims);

}  // namespace talvo::nn
