// See thread_count.h.
#include "runtime/thread_count.h"

#include <algorithm>

#include "runtime/h5_utils.h"

namespace talvo::nn {

int ChooseThreads(const InferenceContext& ctx, hid_t group) {
  // A file may name any number, and the back-ends start as many as they are told.
  constexpr std::int64_t kMostThreads = 256;
  const std::int64_t threads = loadDefaultInt64(group, "num_threads", 0);
  return static_cast<int>(std::min(threads > 0 ? threads : ctx.num_threads, kMostThreads));
}

}  // namespace talvo::nn
