// The model that changes a voice block by block. The graph does the work and carries its state from one block
// to the next.
#include <nlohmann/json.hpp>

#include "mirvane/mirvane.h"
#include "model/model_base.h"
#include "runtime/boundary.h"
#include "runtime/h5_utils.h"
#include "runtime/json.h"

namespace talvo::nn {
namespace {

// A model that fails once mostly fails for every block.
constexpr std::int64_t kBetweenFailuresMs = 60'000;

// Every call that depends on a model goes through graph(), the loaded network. Loading and
// unloading are the base's work; the private override below fills in what this model adds.
class MirvaneVoiceConverter : public IVoiceConverter, public MirvaneBase {
 public:
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey) override {
    return MirvaneBase::LoadUnifiedModel(path, modelKey, nullptr, nullptr);
  }
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey,
                                const SpeakerEmbeddingInfo* speaker,
                                const LoadModelOptions* options) override {
    return MirvaneBase::LoadUnifiedModel(path, modelKey, speaker, options);
  }
  Result<void> UnloadModel() override { return MirvaneBase::UnloadModel(); }
  Result<std::uint32_t> GetInputFrequency() override { return MirvaneBase::GetInputFrequency(); }

  // The limiter is passed by address, so what it remembers lasts from one block to the next. A
  // local one would start afresh with each call.
  Result<void> ProcessSamples(std::vector<float>& samples) override {
    return AtBoundary(
        "ProcessSamples", [&] { return Convert(samples); }, CodeInLog::kNo, &failures_);
  }

  // Works without a model, and loading one leaves the limit as it is. After a size of 0 only empty
  // blocks pass.
  Result<void> SetMaxBufferSize(std::uint16_t size) override {
    _maxBufferSize = size;
    return {};
  }

  Result<std::uint32_t> GetOutputFrequency() override {
    return OfLoadedModel("GetOutputFrequency", _outputFrequency);
  }
  Result<std::uint32_t> GetLookAhead() override { return OfLoadedModel("GetLookAhead", _lookAhead); }

 private:
  void loadModelSpecificData(const H5Id<&H5Gclose>& group) override {
    // A new limiter for each load, or the failures of the model before could still count against
    // this one.
    failures_ = platform::RateLimiter(kBetweenFailuresMs);
    // "in_fs" is read without a default and is itself the default for "out_fs": a file with 16000
    // and no "out_fs" gives 16000 for both.
    const auto input_rate = static_cast<std::uint32_t>(loadInt64(group.id, "in_fs"));
    setInputFrequency(input_rate);
    context().input_sample_rate = input_rate;
    _outputFrequency = static_cast<std::uint32_t>(loadDefaultInt64(group.id, "out_fs", input_rate));
    // The output rate is kept twice: here for the graph, which gets the context with each block,
    // and in the member for GetOutputFrequency.
    context().output_sample_rate = _outputFrequency;
    _lookAhead = static_cast<std::uint32_t>(loadDefaultInt64(group.id, "lookahead", 0));
    // Nothing uses this document; a damaged one still tells that the file is.
    if (has_parameter(group.id, "opNameParamMapping"))
      ParseJson(loadCompressedString(group.id, "opNameParamMapping"));
  }

  Result<void> Convert(std::vector<float>& samples) {
    if (!graph()) {
      LogError("ProcessSamples: model not loaded");
      return ErrorCode::MODEL_NOT_LOADED;
    }
    // The limit itself is allowed: with the initial 800, a block of 800 samples passes and one of
    // 801 is refused with its samples unchanged.
    if (samples.size() > _maxBufferSize) {
      LogError("ProcessSamples: buffer size {} exceeds max {}", samples.size(), _maxBufferSize);
      return ErrorCode::INVALID_ARGUMENT;
    }
    AllocationPool& pool = context().pool;
    PoolMatXf block{1, samples.size(), pool.take(samples)};
    PoolMatXf result = graph()->forward(context(), block);
    // The caller's vector takes the length of the result, which may differ from that of the input.
    // The copy must come before the buffers go back to the pool, since result.data can't be read
    // after the move.
    samples.assign(result.data.begin(), result.data.end());
    pool.give(std::move(block.data));
    pool.give(std::move(result.data));
    return {};
  }

  // Asks graph() and not the value, because 0 is a proper look-ahead for a loaded model and also
  // what the member holds before the first load.
  Result<std::uint32_t> OfLoadedModel(std::string_view operation, std::uint32_t value) {
    if (graph()) return value;
    LogError("{}: model not loaded", operation);
    return ErrorCode::MODEL_NOT_LOADED;
  }

  std::uint16_t _maxBufferSize = 800;
  std::uint32_t _outputFrequency = 0;
  std::uint32_t _lookAhead = 0;
  platform::RateLimiter failures_{kBetweenFailuresMs};
};

}  // namespace

// The caller owns the object.
IVoiceConverter* MirvaneVoiceConverter_Create() {
  return new MirvaneVoiceConverter;
}

}  // namespace talvo::nn
