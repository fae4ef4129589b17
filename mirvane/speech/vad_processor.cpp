// The model that finds speech in a stream of sound: a network that hears windows, and the segmenter that
// makes segments of what it hears.
#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "model/model_base.h"
#include "runtime/release_assert.h"
#include "speech/speech_segmenter.h"
#include "speech/vad_metadata.h"

namespace talvo::nn {
namespace {

// The last part of the group's path in its file.
std::string NameOf(hid_t group) {
  // Called without a buffer, H5Iget_name returns the length of the name without its terminator, or
  // a negative number on failure, which becomes an empty name here.
  std::string path(std::max<ssize_t>(H5Iget_name(group, nullptr, 0), 0), '\0');
  // The size must count the terminator, which falls on the string's own closing zero.
  H5Iget_name(group, path.data(), path.size() + 1);
  // "/a/k" gives "k". Without a slash rfind returns npos, and adding 1 wraps to 0, so the whole
  // text is kept.
  return path.substr(path.rfind('/') + 1);
}

// Joins the segmenter, which owns the sound and the positions, to the graph, which judges one
// window at a time. The graph runs only when a window is full, so a call to ProcessAudio may run
// it many times or not at all. The getters for sizes answer from the segmenter's windows, which
// hold their defaults until a model is loaded.
class MirvaneVadProcessor : public IVadProcessor, public MirvaneBase {
 public:
  Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey) override {
    return MirvaneBase::LoadUnifiedModel(path, modelKey, nullptr, nullptr);
  }
  Result<void> UnloadModel() override { return MirvaneBase::UnloadModel(); }

  Result<std::vector<SpeechSegment>> ProcessAudio(const std::vector<float>& samples,
                                                  bool endOfStream) override {
    // Process uses the function only during the call, so capturing `this` is enough. What
    // ProcessBufferMask throws passes through Process, which keeps the window for the next call.
    return segmenter_.Process(samples, endOfStream,
                              [this](const auto& window) { return ProcessBufferMask(window); });
  }

  Result<std::uint32_t> GetInputFrequency() override { return MirvaneBase::GetInputFrequency(); }
  Result<std::uint32_t> GetLookAhead() override { return segmenter_.windows().look_ahead_ms; }
  Result<std::uint32_t> GetHopSizeSamples() override { return segmenter_.windows().hop; }
  Result<std::uint32_t> GetBufferSize() override { return segmenter_.windows().length; }

  void SetMaxSegmentDurationMs(std::uint32_t ms) override { segmenter_.SetMaxSegmentDurationMs(ms); }
  void SetOffsetHoldMs(std::uint32_t ms) override { segmenter_.SetOffsetHoldMs(ms); }
  void SetOffsetHoldCliffMs(std::uint32_t afterMs, std::uint32_t holdMs) override {
    segmenter_.SetOffsetHoldCliffMs(afterMs, holdMs);
  }
  void SetOnSpeechDetectedCallback(std::function<void()> callback) override {
    segmenter_.SetOnSpeechDetectedCallback(std::move(callback));
  }

  void ResetStates() override {
    segmenter_.Reset();
    // The graph must forget the old stream together with the segmenter, or its state would colour
    // the first windows of the new one. Before a model is loaded there is only the segmenter to
    // reset.
    if (graph()) graph()->resetStates();
  }

 private:
  void loadModelSpecificData(const H5Id<&H5Gclose>& group) override {
    const std::string& path = context().model_path;
    const Result<std::string> text = GetFileMetadata(path);
    if (!text.ok()) throw std::runtime_error("VAD: Failed to read metadata for " + path);
    // The group's name is the key under which the document may hold settings for this model alone.
    const VadModelMetadata metadata = parse_vad_metadata(text.value(), NameOf(group.id));
    const std::optional<VadWindows> windows = WindowsOf(metadata);
    // Both checks are needed: after a parse failure the default fields would still make valid
    // windows, and only the empty Version tells.
    if (metadata.Version.empty() || !windows) throw std::runtime_error("VAD: Metadata invalid for " + path);
    // Set only after the checks, so a model that is refused leaves the segmenter's windows as they
    // were.
    segmenter_.SetWindows(*windows);
    setInputFrequency(windows->rate);
    context().input_sample_rate = windows->rate;
    context().output_sample_rate = windows->rate;  // what networks are told as "sr"
  }

  // What the network hears in one window. The texts of the assertions are known to those who read the log.
  std::vector<int> ProcessBufferMask(const std::vector<float>& window) {
    release_assert_impl(graph() != nullptr, "model_ != nullptr", __PRETTY_FUNCTION__);
    const PoolMatXf heard = graph()->forward(context(), {1, window.size(), window});
    // Only the row count is checked here; the segmenter checks that there is one decision per hop.
    release_assert_impl(heard.rows == 1, "y.rows() == 1", __PRETTY_FUNCTION__);
    std::vector<int> decisions(heard.data.size());
    // Casting a NaN or a float beyond the range of int is undefined, so NaN becomes silence and
    // the rest is clamped first. The cast cuts toward zero: 0.9 gives 0, 1.7 gives 1 and can open
    // a segment, and 5 gives 2, which only keeps one open.
    std::ranges::transform(heard.data, decisions.begin(), [](float value) {
      return std::isnan(value) ? 0 : static_cast<int>(std::clamp(value, -2.0F, 2.0F));
    });
    return decisions;
  }

  // Holds and limits set by the caller stay when another model is loaded; only the windows are
  // replaced.
  SpeechSegmenter segmenter_;
};

}  // namespace

// The caller owns the object.
IVadProcessor* MirvaneVadProcessor_Create() {
  return new MirvaneVadProcessor;
}

}  // namespace talvo::nn
