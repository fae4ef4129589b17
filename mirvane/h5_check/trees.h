// Walks the two kinds of B-tree in which an HDF5 file finds the members of groups, attributes and chunks. The
// format's description has them under "Version 1 B-trees" and "Version 2 B-trees".
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "h5_check/file.h"

namespace talvo::nn::h5 {

// The older kind. Visits all keys: those of the leaves with the address of the leaf, the others with
// kNowhere.
void WalkOldTree(File& file, std::uint64_t root, std::size_t key_size,
                 const std::function<void(Bytes key, std::uint64_t leaf)>& visit);

// What the records of a tree of the newer kind are about.
enum class Records { kHugeObjects = 1, kLinks = 5, kAttributes = 8, kChunks = 10, kFilteredChunks = 11 };

// All records of such a tree, in no order. HDF5 reads each by what it should be, so the tree has to be of the
// expected kind and record size.
std::vector<Bytes> ReadTree(File& file, std::uint64_t address, Records kind, std::size_t record_size);

}  // namespace talvo::nn::h5
