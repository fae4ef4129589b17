// The model that turns a recording of one speaker into an embedding of the voice. The graph returns the
// embedding in one row, and after it a value that is not zero when the recording was good enough.
#include "mirvane/mirvane.h"
#include "model/model_base.h"
#include "runtime/boundary.h"
#include "runtime/h5_utils.h"

namespace talvo::nn {
namespace {

class MirvaneSpeakerEmbeddingExtractor : public ISpeakerEmbeddingExtractor, public MirvaneBase {
 public:
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey) override {
    return MirvaneBase::LoadUnifiedModel(path, modelKey, nullptr, nullptr);
  }
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey,
                                const SpeakerEmbeddingInfo* speaker) override {
    return MirvaneBase::LoadUnifiedModel(path, modelKey, speaker, nullptr);
  }
  Result<void> UnloadModel() override { return MirvaneBase::UnloadModel(); }
  Result<std::uint32_t> GetInputFrequency() override { return MirvaneBase::GetInputFrequency(); }

  Result<SpeakerEmbeddingInfo> ExtractSpeakerEmbeddingInfo(std::vector<float> samples) override {
    return AtBoundary("ExtractSpeakerEmbeddingInfo", [&] { return Extract(std::move(samples)); });
  }

 private:
  void loadModelSpecificData(const H5Id<&H5Gclose>& group) override {
    setInputFrequency(static_cast<std::uint32_t>(loadInt64(group.id, "in_fs")));
  }

  Result<SpeakerEmbeddingInfo> Extract(std::vector<float> samples) {
    if (!graph()) {
      LogError("ExtractSpeakerEmbeddingInfo: model not loaded");
      return ErrorCode::MODEL_NOT_LOADED;
    }
    const std::uint64_t length = samples.size();
    PoolMatXf output = graph()->forward(context(), {1, length, std::move(samples)});
    if (output.rows != 1 || output.cols < 2) {
      LogError("ExtractSpeakerEmbeddingInfo: unexpected output shape ({}x{})", output.rows, output.cols);
      return ErrorCode::INTERNAL_ERROR;
    }
    const bool valid = output.data.back() != 0;
    output.data.pop_back();
    return SpeakerEmbeddingInfo{std::move(output.data), valid};
  }
};

}  // namespace

ISpeakerEmbeddingExtractor* MirvaneSpeakerEmbeddingExtractor_Create() {
  return new MirvaneSpeakerEmbeddingExtractor;
}

}  // namespace talvo::nn
