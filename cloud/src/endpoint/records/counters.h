// The figures that the endpoint reports. Each is in whole seconds, and covers the time since the last report.
#pragma once

#include <cstdint>
#include <string>

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::endpoint {

// How long each switch of the endpoint's state was on.
struct MetricsData {
  std::uint64_t logged_in_duration = 0;
  std::uint64_t mic_engaged_duration = 0;
  std::uint64_t speaker_engaged_duration = 0;
  std::uint64_t at_engaged_duration = 0;
  std::uint64_t inbound_at_engaged_duration = 0;
  std::uint64_t nc_engaged_duration = 0;
  std::uint64_t inbound_nc_engaged_duration = 0;
  std::uint64_t at_enabled_duration = 0;
  std::uint64_t inbound_at_enabled_duration = 0;
  std::uint64_t nc_enabled_duration = 0;
  std::uint64_t inbound_nc_enabled_duration = 0;
  std::uint64_t se_engaged_duration = 0;
  std::uint64_t inbound_se_engaged_duration = 0;
  std::uint64_t se_enabled_duration = 0;
  std::uint64_t inbound_se_enabled_duration = 0;
  std::uint64_t lt_engaged_duration = 0;
  std::uint64_t inbound_lt_engaged_duration = 0;
  std::uint64_t lt_enabled_duration = 0;
  std::uint64_t inbound_lt_enabled_duration = 0;

  void fields(json::Fields& f);
};

// Of one call.
struct CallMetricsData {
  std::uint64_t call_duration = 0;
  std::uint64_t agent_talk_duration = 0;
  std::uint64_t customer_talk_duration = 0;
  std::uint64_t at_engaged_duration = 0;
  std::uint64_t nc_engaged_duration = 0;
  std::uint64_t inbound_nc_engaged_duration = 0;
  std::uint64_t se_engaged_duration = 0;
  std::uint64_t inbound_se_engaged_duration = 0;
  std::uint64_t lt_engaged_duration = 0;
  std::uint64_t inbound_lt_engaged_duration = 0;

  void fields(json::Fields& f);
};

// The sound of one stream that one model has worked on. The customer is billed by these.
struct RawMetric {
  std::string stream_id;
  std::string feature_key;
  std::string parent_feature_key;
  std::uint64_t duration = 0;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::endpoint
