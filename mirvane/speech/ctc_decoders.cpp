// See ctc_decoders.h.
#include "speech/ctc_decoders.h"

#include "runtime/log.h"

namespace talvo::nn {
namespace {

// Connects the two vardek decoders to the STTDecoder interface. The constructors hand the library
// the tokenizer model and, for beam search, the language model's path and the parameters. Both
// Decode() methods then go through TextOf(), a template because the two decoders are called in the
// same way but are different types.
template <typename Decoder>
std::string TextOf(const Decoder& decoder, const float* data, int rows, int cols) {
  std::string text;
  // Anything but 0 is a failure, and text that the decoder may have written by then is dropped.
  return decoder.Decode(data, rows, cols, &text) == 0 ? text : "";
}

}  // namespace

GreedyDecoder::GreedyDecoder(std::string_view tokenizer_model)
    : decoder_(tokenizer_model.data(), tokenizer_model.size()) {}

std::string GreedyDecoder::Decode(const float* data, int rows, int cols) const {
  return TextOf(decoder_, data, rows, cols);
}

BeamSearchDecoder::BeamSearchDecoder(std::string_view tokenizer_model, const std::string& language_model_path,
                                     const BeamSearchParams& params)
    : decoder_(tokenizer_model.data(), tokenizer_model.size(), language_model_path, params.beam_size,
               params.alpha, params.beta, params.cutoff_prob, params.cutoff_top_n) {
  LogInfo("BeamSearchDecoder: vocab_size={} beam_width={} alpha={} beta={} lm_path={}", decoder_.vocab_size(),
          params.beam_size, params.alpha, params.beta, language_model_path);
  // These values come from the decoder itself, which the initializer list has made by now.
  LogInfo("BeamSearchDecoder: lm_char_based={} dict_size={} max_order={}", is_character_based(),
          get_dict_size(), get_max_order());
}

std::string BeamSearchDecoder::Decode(const float* data, int rows, int cols) const {
  return TextOf(decoder_, data, rows, cols);
}

}  // namespace talvo::nn
