// Processors count with atomics alone; the mutex guards only the list of streams.
#include "metering/raw_usage.h"

namespace talvo {
namespace {

// The order of a stream's rows in a report.
constexpr ModelType kProducts[] = {ModelType::AccentTranslation,
                                   ModelType::NoiseCancellation,
                                   ModelType::SpeechEnhancement,
                                   ModelType::LanguageTranslation,
                                   ModelType::STT,
                                   ModelType::PII,
                                   ModelType::EOC};

}  // namespace

void StreamUsage::Add(ModelType type, std::uint32_t frames, std::uint32_t sample_rate) {
  const auto product = static_cast<std::size_t>(type);
  if (product >= duration_us.size() || sample_rate == 0) return;
  duration_us[product] += (std::uint64_t{frames} * 1'000'000 + sample_rate / 2) / sample_rate;
}

std::shared_ptr<StreamUsage> RawUsageTracker::RegisterStream(const std::string& stream_id,
                                                             const std::string& feature_key,
                                                             const std::string& parent_feature_key) {
  std::shared_ptr<StreamUsage> usage(new StreamUsage{stream_id, feature_key, parent_feature_key});
  const std::lock_guard lock(mutex_);
  streams_.insert_or_assign(stream_id, Stream{usage});
  return usage;
}

std::vector<RawUsageStreamEntry> RawUsageTracker::Snapshot() {
  std::vector<RawUsageStreamEntry> entries;
  const std::lock_guard lock(mutex_);
  for (auto& [id, stream] : streams_) {
    const StreamUsage& usage = *stream.usage;
    const bool ended = stream.reported_ended = usage.ended;  // read first: nothing is added after it
    for (const ModelType type : kProducts) {
      const std::uint64_t duration_us = usage.duration_us[static_cast<std::size_t>(type)];
      if (duration_us == 0) continue;
      entries.push_back({id, usage.feature_key, usage.parent_feature_key, type, duration_us, ended});
    }
  }
  return entries;
}

void RawUsageTracker::PurgeEnded() {
  const std::lock_guard lock(mutex_);
  std::erase_if(streams_, [](const auto& entry) { return entry.second.reported_ended; });
}

}  // namespace talvo
