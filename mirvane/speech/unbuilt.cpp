// Models that are still to be built. Their factories work, and every object answers MODEL_NOT_LOADED, so
// that callers can be written and linked. Each definition leaves this file when its model arrives.
#include "mirvane/mirvane.h"

namespace talvo::nn {
namespace {

constexpr ErrorCode kNotLoaded = ErrorCode::MODEL_NOT_LOADED;

template <typename Interface>
class Unbuilt : public Interface {
 public:
  Result<void> LoadUnifiedModel(const std::string&, const std::string&) override { return kNotLoaded; }
  Result<void> UnloadModel() override { return {}; }
  Result<std::uint32_t> GetInputFrequency() override { return kNotLoaded; }
};

class SpeakerEmbeddingExtractor : public Unbuilt<ISpeakerEmbeddingExtractor> {
  Result<void> LoadUnifiedModel(const std::string&, const std::string&,
                                const SpeakerEmbeddingInfo*) override {
    return kNotLoaded;
  }
  Result<SpeakerEmbeddingInfo> ExtractSpeakerEmbeddingInfo(std::vector<float>) override { return kNotLoaded; }
};

class SpeechToText : public Unbuilt<ISTT> {
  Result<std::string> Transcribe(const std::vector<float>&) override { return kNotLoaded; }
};

class EndOfCall : public IEOC {
  Result<void> LoadUnifiedModel(const std::string&, const std::string&) override { return kNotLoaded; }
  Result<void> UnloadModel() override { return {}; }
  Result<EOCScore> Score(const std::vector<EOCUtterance>&, const EOCUtterance&,
                         const std::vector<EOCUtterance>&) override {
    return kNotLoaded;
  }
};

}  // namespace

ISpeakerEmbeddingExtractor* MirvaneSpeakerEmbeddingExtractor_Create() {
  return new SpeakerEmbeddingExtractor;
}
ISTT* MirvaneSTT_Create() {
  return new SpeechToText;
}
IEOC* MirvaneEOC_Create() {
  return new EndOfCall;
}

}  // namespace talvo::nn
