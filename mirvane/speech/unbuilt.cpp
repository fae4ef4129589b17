// The model that is still to be built. Its factory works, and the object answers MODEL_NOT_LOADED, so that
// callers can be written and linked. This file goes when the model arrives.
#include "mirvane/mirvane.h"

namespace talvo::nn {
namespace {

constexpr ErrorCode kNotLoaded = ErrorCode::MODEL_NOT_LOADED;

class SpeakerEmbeddingExtractor : public ISpeakerEmbeddingExtractor {
  Result<void> LoadUnifiedModel(const std::string&, const std::string&) override { return kNotLoaded; }
  Result<void> LoadUnifiedModel(const std::string&, const std::string&,
                                const SpeakerEmbeddingInfo*) override {
    return kNotLoaded;
  }
  Result<void> UnloadModel() override { return {}; }
  Result<SpeakerEmbeddingInfo> ExtractSpeakerEmbeddingInfo(std::vector<float>) override { return kNotLoaded; }
  Result<std::uint32_t> GetInputFrequency() override { return kNotLoaded; }
};

}  // namespace

ISpeakerEmbeddingExtractor* MirvaneSpeakerEmbeddingExtractor_Create() {
  return new SpeakerEmbeddingExtractor;
}

}  // namespace talvo::nn
