// How much sound each audio processor has processed, per product.
//
//   RawUsageTracker tracker;                                            // one for all processors
//   std::shared_ptr<StreamUsage> usage = tracker.RegisterStream(...);   // one for each
//   usage->Add(ModelType::NoiseCancellation, 480, 48000);               // on the processor's thread: 10 ms
//   usage->ended = true;                                                // when the processor goes
//
//   report(tracker.Snapshot());  // totals so far, from time to time
//   tracker.PurgeEnded();        // forgets the streams whose last totals were in there
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "talvo/enums.h"

namespace talvo {

inline constexpr EnumNames kRawModelCodes{{"nc", "at", "se", "lt", "stt", "pii", "eoc"}, ""};

// The product as reports name it; empty for Unknown.
constexpr std::string_view RawModelCode(ModelType type) {
  return kRawModelCodes.Of(type);
}

struct StreamUsage {
  const std::string stream_id;
  const std::string feature_key;
  const std::string parent_feature_key;
  std::array<std::atomic<std::uint64_t>, 7> duration_us{};  // by ModelType
  std::atomic<bool> ended = false;                          // set after the last Add()

  // Never waits. A product, a length or a rate that can't be is ignored.
  void Add(ModelType type, std::uint32_t frames, std::uint32_t sample_rate);
};

// What one stream has processed for one product.
struct RawUsageStreamEntry {
  std::string stream_id;
  std::string feature_key;
  std::string parent_feature_key;
  ModelType model_type = ModelType::NoiseCancellation;
  std::uint64_t duration_us = 0;  // since the stream was registered
  bool ended = false;             // this total is the last one
};

class RawUsageTracker {
 public:
  // A second stream of the same name takes the place of the first.
  std::shared_ptr<StreamUsage> RegisterStream(const std::string& stream_id, const std::string& feature_key,
                                              const std::string& parent_feature_key);
  // One row per stream and product that processed anything.
  std::vector<RawUsageStreamEntry> Snapshot();
  // Removes the streams that the last Snapshot() found ended.
  void PurgeEnded();

 private:
  struct Stream {
    std::shared_ptr<StreamUsage> usage;
    bool reported_ended = false;
  };

  std::mutex mutex_;
  std::unordered_map<std::string, Stream> streams_;
};

}  // namespace talvo
