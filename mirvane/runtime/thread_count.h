// How many threads a network may compute with: what its group says under "num_threads", or else the context.
#pragma once

#include <hdf5.h>

#include "runtime/inference_context.h"

namespace talvo::nn {

int ChooseThreads(const InferenceContext& ctx, hid_t group);

}  // namespace talvo::nn
