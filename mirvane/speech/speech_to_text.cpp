// The model that transcribes speech: a network, the decoder that makes text of its output, and two stages
// that make the text readable.
#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <system_error>

#include "model/model_base.h"
#include "runtime/h5_utils.h"
#include "runtime/log.h"
#include "runtime/release_assert.h"
#include "speech/ctc_decoders.h"
#include "speech/language_model_file.h"
#include "text/itn.h"
#include "text/pnc.h"

namespace talvo::nn {
namespace {

// Turns samples into text: the graph gives a matrix of classes, the active decoder makes text of
// it, and the ITN and PnC stages rework that text if they are loaded. Loading a model drops the
// old decoders, and loadModelSpecificData builds new ones from the model's HDF5 group and picks
// the default. SetActiveDecoder can then switch between those that exist. The two text stages are
// loaded by calls of their own and stay when another speech model is loaded.
std::string_view NameOf(DecoderType type) {
  return type == DecoderType::beam_search ? "beam_search" : "greedy";
}

// Leaves the value alone when there is no attribute of that name, or none that is a single number.
template <typename T>
void ReadAttribute(hid_t group, const char* name, hid_t memory_type, T& value) {
  // The result is negative on an error and zero when the attribute is absent; both keep the
  // caller's default.
  if (H5Aexists(group, name) <= 0) return;
  const H5Id<&H5Aclose> attribute(H5Aopen(group, name, H5P_DEFAULT));
  const H5Id<&H5Sclose> space(H5Aget_space(attribute.id));
  const H5Id<&H5Tclose> type(H5Aget_type(attribute.id));
  T stored{};
  // H5Aread writes every element of the attribute, and `stored` has room for one, so the count
  // must be checked first. HDF5 converts between number types, so an integer attribute can fill a
  // double. A read that fails leaves `value` untouched.
  if (H5Sget_simple_extent_npoints(space.id) == 1 && !h5::IsEnumeration(type.id) &&
      H5Aread(attribute.id, memory_type, &stored) >= 0) {
    value = stored;
  }
}

// Each memory type must match the C++ type of its field, since HDF5 writes through an untyped
// pointer. Attributes that are absent leave the defaults of BeamSearchParams.
BeamSearchParams ReadParams(hid_t group) {
  BeamSearchParams params;
  ReadAttribute(group, "alpha", H5T_NATIVE_DOUBLE, params.alpha);
  ReadAttribute(group, "beta", H5T_NATIVE_DOUBLE, params.beta);
  ReadAttribute(group, "cutoff_prob", H5T_NATIVE_DOUBLE, params.cutoff_prob);
  ReadAttribute(group, "beam_size", H5T_NATIVE_INT, params.beam_size);
  ReadAttribute(group, "cutoff_top_n", H5T_NATIVE_INT, params.cutoff_top_n);
  return params;
}

class MirvaneSTT : public ISTT, public MirvaneBase {
 public:
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey) override {
    // The pointer goes first because it points into decoders_, and the decoders go before the
    // language model whose path they were given. If loading then fails, no decoder of the earlier
    // model is left in use.
    active_decoder_ = nullptr;
    decoders_.clear();
    language_model_.reset();
    // Must be set before the base class loads, because LoadBeamSearch needs the key for the
    // language model file.
    model_key_ = modelKey;
    return MirvaneBase::LoadUnifiedModel(path, modelKey, nullptr, nullptr);
  }
  Result<void> UnloadModel() override { return MirvaneBase::UnloadModel(); }
  Result<std::uint32_t> GetInputFrequency() override { return MirvaneBase::GetInputFrequency(); }

  bool SetActiveDecoder(DecoderType type) override;
  void LoadITN(const std::string& path, const std::string& modelKey) override;
  void LoadPnCModel(const std::string& path, const std::string& modelKey) override;
  Result<std::string> Transcribe(const std::vector<float>& samples) override;

 private:
  void loadModelSpecificData(const H5Id<&H5Gclose>& group) override;
  void LoadBeamSearch(hid_t group, const std::string& tokenizer_model);

  std::string model_key_;
  // Declared before decoders_, so it is destroyed after the beam search decoder that was built
  // from its path.
  std::optional<LanguageModelFile> language_model_;
  // The decoders are held by pointer and owned here; replacing or erasing an entry invalidates
  // active_decoder_ if it points there.
  std::map<DecoderType, std::unique_ptr<const STTDecoder>> decoders_;
  const STTDecoder* active_decoder_ = nullptr;  // one of decoders_
  std::unique_ptr<const MirvaneITN> itn_;
  std::unique_ptr<MirvanePnC> pnc_;
};

void MirvaneSTT::loadModelSpecificData(const H5Id<&H5Gclose>& group) {
  setInputFrequency(static_cast<std::uint32_t>(loadInt64(group.id, "in_fs")));
  // Without a tokenizer there is no decoder at all, and Transcribe returns an empty text.
  if (!has_parameter(group.id, "tokenizer.model")) return;
  const std::string tokenizer_model(loadOnnxModelGraph(group.id, "tokenizer.model"));
  decoders_[DecoderType::greedy] = std::make_unique<GreedyDecoder>(tokenizer_model);
  const bool has_beam_search = has_parameter(group.id, "beam_search");
  // The handle from openGroup lives until the end of this statement, so the group stays open
  // during the whole call.
  if (has_beam_search) LoadBeamSearch(openGroup(group.id, "beam_search").id, tokenizer_model);
  // Beam search is preferred when the model has it. active_decoder_ is still null here, so the log
  // calls this choice the default; a later change is logged as an override.
  SetActiveDecoder(has_beam_search ? DecoderType::beam_search : DecoderType::greedy);
}

void MirvaneSTT::LoadBeamSearch(hid_t group, const std::string& tokenizer_model) {
  const BeamSearchParams params = ReadParams(group);
  // The language model must exist before the decoder, which is built from its path.
  language_model_.emplace(model_key_, readDatasetBytes(group, "lm.binary"));
  decoders_[DecoderType::beam_search] =
      std::make_unique<BeamSearchDecoder>(tokenizer_model, language_model_->path(), params);
  LogInfo("STT: beam search decoder loaded (beam_width={}, lm_weight={}, word_insertion_bonus={})",
          params.beam_size, params.alpha, params.beta);
}

// Changes nothing and returns false when the model has no such decoder, so the one in use stays
// active.
bool MirvaneSTT::SetActiveDecoder(DecoderType type) {
  const auto decoder = decoders_.find(type);
  if (decoder == decoders_.end()) {
    LogWarning("STT: '{}' decoder not available (model only has: {}greedy) — keeping current", NameOf(type),
               decoders_.contains(DecoderType::beam_search) ? "beam_search, " : "");
    return false;
  }
  LogInfo("STT: active decoder = {} ({})", NameOf(type), active_decoder_ ? "override" : "default");
  active_decoder_ = decoder->second.get();
  return true;
}

void MirvaneSTT::LoadITN(const std::string& path, const std::string& modelKey) {
  if (itn_) {
    LogWarning("ITN already loaded — skipping duplicate LoadITN call.");
    return;
  }
  auto itn = std::make_unique<MirvaneITN>();
  std::error_code not_there;
  // With an error code the check doesn't throw: a path that is missing or can't be read counts as
  // no directory and goes to LoadUnifiedModel. Only a directory gets the default configuration for
  // an empty key.
  if (std::filesystem::is_directory(path, not_there)) {
    itn->LoadConfig(path, modelKey.empty() ? MirvaneITN::kConfiguration : modelKey);
  } else {
    itn->LoadUnifiedModel(path, modelKey);
  }
  // Stored only after loading, so an exception leaves itn_ empty and a later call can try again.
  // Once it is set, further calls are ignored.
  itn_ = std::move(itn);
  LogInfo("ITN loaded into STT pipeline.");
}

void MirvaneSTT::LoadPnCModel(const std::string& path, const std::string& modelKey) {
  if (pnc_) {
    LogInfo("PnC already loaded, skipping redundant initialization.");
    return;
  }
  auto pnc = std::make_unique<MirvanePnC>();
  // After a failure pnc_ stays empty: Transcribe goes without this stage, and a later call can try
  // again.
  if (!pnc->LoadUnifiedModel(path, modelKey).ok()) return;
  pnc_ = std::move(pnc);
  LogInfo("PnC model successfully loaded into ASR pipeline.");
}

Result<std::string> MirvaneSTT::Transcribe(const std::vector<float>& samples) {
  // A call without a model fails the assertion instead of returning an error code.
  release_assert_impl(graph() != nullptr, "model_ != nullptr", __PRETTY_FUNCTION__);
  const PoolMatXf classes = graph()->forward(context(), {1, samples.size(), samples});
  std::string text;
  if (active_decoder_ && classes.rows > 0 && classes.cols > 0) {
    text = active_decoder_->Decode(classes.data.data(), static_cast<int>(classes.rows),
                                   static_cast<int>(classes.cols));
  }
  // PnC works on what ITN returns, so the order matters. An empty text skips both stages, also
  // when ITN is what emptied it.
  if (itn_ && !text.empty()) text = itn_->Process(text);
  if (pnc_ && !text.empty()) text = pnc_->Process(text);
  return text;
}

}  // namespace

// The caller owns the object.
ISTT* MirvaneSTT_Create() {
  return new MirvaneSTT;
}

}  // namespace talvo::nn
