// See silero_vad_op.h.
#include "operators/silero_vad_op.h"

#include <algorithm>
#include <stdexcept>

#include "runtime/h5_utils.h"

namespace talvo::nn {
namespace {

// Cuts each block of sound into windows, asks a network about each of them, and copies only the
// windows that pass into a result that starts out silent. load turns the durations below into
// sample counts at the output rate, so it must run before forward. forward saves the end of its
// block for the next call, which makes the result depend on the blocks coming in the order of the
// stream.
constexpr std::uint64_t kWindowMs = 32;
constexpr std::uint64_t kContextMs = 4;
constexpr std::uint64_t kHighestRate = 1'000'000;

}  // namespace

void SileroVadOp::load(InferenceContext& ctx, hid_t group) {
  const auto file = openModelFile(ctx.model_path);
  // A file without networks still loads; forward is what throws then.
  if (has_parameter(file.id, "onnx_models")) {
    const auto networks = openGroup(file.id, "onnx_models");
    model_ = std::make_unique<OnnxRuntimeOp>();
    model_->load(ctx, openGroup(networks.id, "silero_vad").id);
  }
  threshold_ = loadDefaultFloat(group, "threshold", threshold_);
  const std::uint64_t rate = ctx.output_sample_rate;
  // The division rounds down. At 16000 Hz a window has 16000 * 32 / 1000 = 512 samples and the
  // context 64.
  window_samples_ = rate * kWindowMs / 1000;
  context_samples_ = rate * kContextMs / 1000;
  // Below 32 Hz the window comes to 0 samples (31 * 32 / 1000 is 0), and the loop in forward,
  // which steps by it, would never end.
  if (window_samples_ == 0 || rate > kHighestRate)
    throw std::runtime_error("no sample rate for a voice gate");
  // On the first load this fills the context with zeros, so the stream begins as if after silence.
  context_.resize(context_samples_);
}

PoolMatXf SileroVadOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  if (!model_) throw std::runtime_error("the voice gate has no network");
  PoolMatXf result{input.rows, input.cols, std::vector<float>(input.data.size())};
  // An empty block asks the network nothing and leaves the context as it was.
  if (input.data.empty()) return result;

  // Zeros that a first short window reaches back to, the context, the block. Each question is the window and
  // what lies before it, so it begins in here where the window ends in the block.
  std::vector<float> heard(window_samples_);
  heard.insert(heard.end(), context_.begin(), context_.end());
  heard.insert(heard.end(), input.data.begin(), input.data.begin() + static_cast<std::ptrdiff_t>(input.cols));
  // The network gets this many samples for every window, even for a short one at the end of a
  // block.
  const std::uint64_t length = window_samples_ + context_samples_;
  for (std::uint64_t start = 0; start < input.cols; start += window_samples_) {
    const std::uint64_t end = std::min(start + window_samples_, input.cols);
    // With windows of 512, a context of 64 and a block of 700, heard holds 512 zeros, the context
    // and the block. The first question starts at 512 and is the context with samples 0 to 511.
    // The second window ends at 700, so its question starts at 700 and is samples 124 to 699: it
    // reaches back over sound already asked about. A first block of 100 samples gives 412 zeros,
    // the context and the block.
    const auto question = heard.begin() + static_cast<std::ptrdiff_t>(end);
    const PoolMatXf answer =
        model_->forward(ctx, {1, length, {question, question + static_cast<std::ptrdiff_t>(length)}});
    if (answer.data.empty()) throw std::runtime_error("the network of the voice gate gives no answer");
    // Only the window's own samples are copied, not the older ones in the question. An answer
    // equal to the threshold leaves the window silent.
    if (answer.data[0] > threshold_)
      std::copy_n(input.data.begin() + static_cast<std::ptrdiff_t>(start), end - start,
                  result.data.begin() + static_cast<std::ptrdiff_t>(start));
  }
  // Taken from heard and not from the input, because a block may be shorter than the context:
  // after 10 samples, a context of 64 keeps 54 of its old ones.
  context_.assign(heard.end() - static_cast<std::ptrdiff_t>(context_samples_), heard.end());
  return result;
}

}  // namespace talvo::nn
