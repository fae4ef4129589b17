// Checks a model file before HDF5 reads it.
//
// HDF5 believes what a file says about its own structure: one changed byte, and it runs in a circle, divides
// by zero, reads past its buffers or takes gigabytes. Checksums, where a file has them, only help against
// accidents. So this follows the structure first, from the superblock to the last object, in every format
// that HDF5 writes, and refuses what doesn't hold together. It reads no data, so large networks cost nothing.
// Two things are checked when they are read: packed data (runtime/h5_chunks.h) and texts of any length
// (runtime/h5_variable_text.h).
//
// Sound files are refused, too, when they keep some of their data in other files, or use what HDF5 only
// writes when it is asked to: a table of shared messages, packed heaps, an image of its cache, fractions in a
// form that no processor has. Nobody would have checked those.
//
// The format's description is the "HDF5 File Format Specification", version 3, which the HDF Group publishes.
// Each reader in this folder names its section.
//
// Two things pass. Messages of a newer version HDF5 refuses by itself. And the indexes by order of creation
// are never opened as long as members and attributes are asked for by name, or in the file's own order.
#pragma once

#include <string>

namespace talvo::nn {

// Throws std::runtime_error when the file is refused. One that can't be opened, or that is no HDF5 file at
// all, is left to HDF5.
void CheckStructure(const std::string& path);

}  // namespace talvo::nn
