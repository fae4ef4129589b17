// How long each switch of the endpoint's state has been on since the last report. Times are seconds since 1970.
// Its owner locks it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "endpoint/metrics/metric_item.h"
#include "endpoint/records/counters.h"
#include "endpoint/state/state_update.h"

namespace talvo_sdk::endpoint {

class MetricsWindow {
 public:
  // Updates that switch nothing are passed over.
  void add(const StateUpdate& update, std::uint64_t timestamp);

  // What was on when the window began counts only from this second. What was switched since keeps its times.
  void move_start(std::uint64_t second);

  // The totals so far. The next window begins at the same second, so none is lost between the two.
  MetricsData close(std::uint64_t now);
  // Totals that could not be reported become part of this window.
  void put_back(const MetricsData& totals);

 private:
  static constexpr std::size_t kSwitches = 19;

  struct Change {
    std::size_t item;
    bool on;
    std::uint64_t timestamp;
  };

  std::array<MetricItem, kSwitches> items_;  // as they stood when the window began
  std::vector<Change> pending_;
};

// As the service gets them: no feature was engaged for longer than it was enabled.
MetricsData to_metrics_data(MetricsData totals);

}  // namespace talvo_sdk::endpoint
