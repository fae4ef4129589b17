// How a pass over stored events is told to end.
#pragma once

#include <stop_token>

namespace talvo_sdk::telemetry {

// Whoever fires the second one fires the first, too.
struct PassStop {
  std::stop_token next_event;    // none is taken any more
  std::stop_token this_request;  // is cut off, though the service may have taken it
};

}  // namespace talvo_sdk::telemetry
