// Checks a model file before HDF5 reads it.
//
// HDF5 believes what a file says about its own structure: one changed byte, and it runs in a circle, divides
// by zero, reads past its buffers or takes gigabytes. So this follows the structure first, from the
// superblock to the last object, and refuses what doesn't hold together. It reads no data, so large networks
// cost nothing. Two things are checked when they are read: packed data (h5_chunks.h) and texts of any length
// (h5_variable_text.h).
//
// A file is refused, too, when it keeps some of its data in other files: nobody would have checked those.
//
// What it doesn't know passes unchecked and is left to HDF5: newer versions of a structure, and the indexes
// that only files in HDF5's latest format have (fractal heaps, B-trees of version 2, arrays of chunks). Those
// have checksums, so they don't break by accident.
#pragma once

#include <string>

namespace talvo::nn {

// Throws std::runtime_error when the file is damaged. One that can't be opened, or that is no HDF5 file at
// all, is left to HDF5.
void CheckStructure(const std::string& path);

}  // namespace talvo::nn
