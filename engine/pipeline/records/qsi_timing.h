// How long speech intelligence waits for things. Only tests ask for other times than these.
#pragma once

#include <chrono>

namespace talvo {

struct QsiTiming {
  // For the last transcripts of a call.
  std::chrono::milliseconds drain{5000};

  // A turn that waits for context goes without it when it has been held for `hold`, and nobody has begun to
  // speak for `quiet`. That is looked at once in every `tick`.
  std::chrono::milliseconds hold{3000};
  std::chrono::milliseconds quiet{8000};
  std::chrono::milliseconds tick{750};
};

}  // namespace talvo
