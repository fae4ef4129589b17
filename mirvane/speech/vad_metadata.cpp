// See vad_metadata.h.
#include "speech/vad_metadata.h"

#include <cstdint>

#include <nlohmann/json.hpp>

#include "runtime/json.h"

namespace talvo::nn {
namespace {

// Reads the voice-activity settings of one model from a JSON document and turns them into window
// sizes in samples. parse_vad_metadata lays the model's own entry over the shared members,
// from_json fills the fields, and WindowsOf converts and checks them. Neither step reports by
// exception: a bad document gives an empty Version, and impossible sizes give no windows, so a
// caller must check both.
constexpr std::uint32_t kUsualLookAheadMs = 40;
// All sound within the look-ahead is kept in memory.
constexpr std::int64_t kLongestLookAheadMs = 10'000;
// In samples: at 16000 Hz a window of 5000 ms would have 80000 and is refused.
constexpr std::int64_t kLongestWindow = 65535;

}  // namespace

void from_json(const nlohmann::json& document, VadModelMetadata& metadata) {
  // A document that is just null keeps all defaults, so Version stays empty.
  if (document.is_null()) return;
  ReadMember(document, "Version", metadata.Version);
  ReadMember(document, "Algorithm", metadata.Algorithm);
  ReadMember(document, "InputSampleRate", metadata.InputSampleRate);
  ReadMember(document, "BufferSizeReqMultipleMilliSeconds", metadata.BufferSizeReqMultipleMilliSeconds);
  ReadMember(document, "BufferSizeMilliSeconds", metadata.BufferSizeMilliSeconds);
  ReadMember(document, "TotalLookAheadFrames", metadata.TotalLookAheadFrames);
  ReadMember(document, "MinSilenceFrames", metadata.MinSilenceFrames);
}

VadModelMetadata parse_vad_metadata(const std::string& text, const std::string& modelKey) try {
  nlohmann::json document = ParseJson(text);
  if (const auto models = document.find("models"); models != document.end() && models->contains(modelKey)) {
    // A copy, because the erase below destroys the entry it comes from.
    const nlohmann::json own = models->at(modelKey);
    document.erase(models);
    // Members of the entry replace shared ones of the same name: 48000 wins over a shared
    // InputSampleRate of 8000. A null entry changes nothing; any other value that is not an object
    // throws and ends in the handler below.
    if (!own.is_null()) document.update(own);
  }
  return document.get<VadModelMetadata>();
} catch (const std::exception&) {
  // Returns fresh defaults, so no half-read settings get out.
  return {};
}

std::optional<VadWindows> WindowsOf(const VadModelMetadata& metadata) {
  // In 64 bits the product of two int values can't overflow, so absurd settings reach the checks
  // below intact.
  const std::int64_t rate = metadata.InputSampleRate;
  const std::int64_t hop_ms = metadata.BufferSizeReqMultipleMilliSeconds;
  const std::int64_t length = rate * metadata.BufferSizeMilliSeconds / 1000;
  const std::int64_t hop = rate * hop_ms / 1000;
  // Three frames of 20 ms give 60 ms; zero or a negative count gives the usual value.
  const std::int64_t look_ahead_ms =
      metadata.TotalLookAheadFrames >= 1 ? metadata.TotalLookAheadFrames * hop_ms : kUsualLookAheadMs;
  // The test of hop must come before the remainder, which would divide by zero. Rounding can also
  // spoil the fit: 11025 Hz gives 1102 and 110 samples, which leave 2 over.
  if (rate < 1 || length < 1 || length > kLongestWindow || hop < 1 || length % hop != 0) return std::nullopt;
  if (look_ahead_ms > kLongestLookAheadMs) return std::nullopt;
  return VadWindows{std::uint32_t(rate), std::uint32_t(length), std::uint32_t(hop),
                    std::uint32_t(look_ahead_ms)};
}

}  // namespace talvo::nn
