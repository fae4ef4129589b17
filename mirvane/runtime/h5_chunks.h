// Checks data that a file keeps in chunks, before HDF5 reads it.
//
// HDF5 takes memory for each chunk that there could be, whether the file has it or not: 12 KB on the disk can
// ask for 20 GB. And it reads past the end of a packed chunk that holds less than it should (h5_filters.h).
#pragma once

#include <cstddef>
#include <vector>

#include <hdf5.h>

namespace talvo::nn::h5 {

enum class Chunks { kDamaged, kSound, kRead };

// The dataset is kept in chunks and has these extents, none of them 0. Reading it may take `most` bytes.
// Unpacking is slow, so what was unpacked for the check needn't be unpacked again: the bytes of a plain list
// of them, which networks and texts are, go to `bytes`, unless that is null, and then the answer is kRead.
Chunks CheckChunks(hid_t dataset, const std::vector<hsize_t>& extents, std::size_t most, char* bytes);

}  // namespace talvo::nn::h5
