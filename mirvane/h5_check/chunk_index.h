// Checks the index through which a dataset finds its chunks. Older files have a tree; newer ones have an
// array or a tree, by how the dataset may grow, or need no index. What the chunks hold is checked when they
// are read (runtime/h5_chunks.h). The format's description has the indexes of newer files under "Types of
// Indexes for Dataset Chunks".
#pragma once

#include "h5_check/file.h"
#include "h5_check/messages.h"

namespace talvo::nn::h5 {

// The elements are kept in chunks and have passed CheckElements.
void CheckChunkIndex(File& file, const Elements& elements);

}  // namespace talvo::nn::h5
