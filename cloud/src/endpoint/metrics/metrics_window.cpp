// One table tells which update switches which duration.
#include "endpoint/metrics/metrics_window.h"

#include <algorithm>
#include <iterator>

namespace talvo_sdk::endpoint {
namespace {

using Duration = std::uint64_t MetricsData::*;

struct Tracked {
  Switched switched_by;
  Duration duration;
  Duration at_most = nullptr;
};

using M = MetricsData;

constexpr Tracked kTracked[] = {
    {switched<LoggedInStatusChanged>, &M::logged_in_duration},
    {switched<MicEngagedStatusChanged>, &M::mic_engaged_duration},
    {switched<SpeakerEngagedStatusChanged>, &M::speaker_engaged_duration},

    {switched<AtEnabledStatusChanged>, &M::at_enabled_duration},
    {switched<NcEnabledStatusChanged>, &M::nc_enabled_duration},
    {switched<SeEnabledStatusChanged>, &M::se_enabled_duration},
    {switched<LtEnabledStatusChanged>, &M::lt_enabled_duration},
    {switched<InboundAtStatusChanged>, &M::inbound_at_enabled_duration},
    {switched<InboundNcStatusChanged>, &M::inbound_nc_enabled_duration},
    {switched<InboundSeStatusChanged>, &M::inbound_se_enabled_duration},
    {switched<InboundLtStatusChanged>, &M::inbound_lt_enabled_duration},

    {switched<AtEngagedStatusChanged>, &M::at_engaged_duration, &M::at_enabled_duration},
    {switched<NcEngagedStatusChanged>, &M::nc_engaged_duration, &M::nc_enabled_duration},
    {switched<SeEngagedStatusChanged>, &M::se_engaged_duration, &M::se_enabled_duration},
    {switched<LtEngagedStatusChanged>, &M::lt_engaged_duration, &M::lt_enabled_duration},
    {switched<InboundAtEngagedStatusChanged>, &M::inbound_at_engaged_duration,
     &M::inbound_at_enabled_duration},
    {switched<InboundNcEngagedStatusChanged>, &M::inbound_nc_engaged_duration,
     &M::inbound_nc_enabled_duration},
    {switched<InboundSeEngagedStatusChanged>, &M::inbound_se_engaged_duration,
     &M::inbound_se_enabled_duration},
    {switched<InboundLtEngagedStatusChanged>, &M::inbound_lt_engaged_duration,
     &M::inbound_lt_enabled_duration},
};

}  // namespace

void MetricsWindow::add(const StateUpdate& update, std::uint64_t timestamp) {
  static_assert(std::size(kTracked) == kSwitches);
  for (std::size_t item = 0; item < kSwitches; ++item) {
    if (const auto on = kTracked[item].switched_by(update)) pending_.push_back({item, *on, timestamp});
  }
}

void MetricsWindow::move_start(std::uint64_t second) {
  for (MetricItem& item : items_) item.move_start(second);
}

MetricsData MetricsWindow::close(std::uint64_t now) {
  for (const Change& change : pending_) items_[change.item].update(change.on, change.timestamp);
  pending_.clear();
  MetricsData totals;
  for (std::size_t item = 0; item < kSwitches; ++item) {
    totals.*kTracked[item].duration = items_[item].value_at(now);
    items_[item].begin_window(now);
  }
  return totals;
}

void MetricsWindow::put_back(const MetricsData& totals) {
  for (std::size_t item = 0; item < kSwitches; ++item) items_[item].add(totals.*kTracked[item].duration);
}

MetricsData to_metrics_data(MetricsData totals) {
  for (const Tracked& each : kTracked) {
    if (each.at_most) totals.*each.duration = std::min(totals.*each.duration, totals.*each.at_most);
  }
  return totals;
}

}  // namespace talvo_sdk::endpoint
