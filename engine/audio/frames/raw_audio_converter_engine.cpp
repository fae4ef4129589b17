// First the choice of what to load, then the engine's beginning and end, last the way of a frame.
#include "audio/frames/raw_audio_converter_engine.h"

#include <stdexcept>

#include "audio/frames/lt_transcript.h"
#include "catalogue/model_discovery.h"
#include "common/log.h"

namespace talvo {
namespace {

// How much sound is converted at once.
constexpr int kTranslationBlockMs = 20;
constexpr int kAccentBlockMs = 100;
// For every product but the two translations.
constexpr int kBlockMs = 50;

// The newest model file for the product, with the key of a model in it.
std::optional<ModelLoadConfig::ModelConfig> FindLocalModel(const std::string& directory, ModelType type) {
  ModelDiscovery catalogue(directory);
  // A failed fetch is no reason to stop: the catalogue is still asked, and the search ends below
  // if it has no model to give.
  if (!catalogue.FetchModels(/*include_dynamic=*/true))
    Log().warn("RawAudioConverterEngine::Initialize: Failed to fetch models from directory: {}", directory);
  const std::optional<ModelParams> model =
      catalogue.GetBestModel(type, DeviceType::Microphone, ModelAccent::BASE, ModelAccent::US);
  if (!model) {
    Log().error("RawAudioConverterEngine: No suitable models found");
    return std::nullopt;
  }
  const std::optional<std::string> key =
      catalogue.ResolveEffectiveKey(type, *model, VoiceType::Masculine, model->masculine_key);
  if (!key) {
    Log().error("RawAudioConverterEngine: Resolving model key failed");
    return std::nullopt;
  }
  return ModelLoadConfig::ModelConfig{.file = model->path, .key = *key};
}

// Language translation is decided first, so it neither searches models_dir nor needs a model name.
// Of the other products, a local one takes its model from the directory, and a remote one takes
// the host's model_name.
ModelLoadConfig WhatToLoad(const std::string& models_dir, const AudioProcessorAttributes& attributes) {
  if (attributes.model_type == ModelType::LanguageTranslation) {
    // Without a configuration from the host, the default one is used and nothing is refused here.
    const LanguageTranslationConfig languages =
        attributes.host.lt_config.value_or(LanguageTranslationConfig{});
    return ModelLoadConfig::ForLanguageTranslation(DeviceType::Speaker, kTranslationBlockMs, true,
                                                   {.language_in = languages.language_in,
                                                    .language_out = languages.language_out,
                                                    .conversation_id = languages.conversation_id});
  }
  const AudioAttributes& audio = attributes.host.audio_attributes;
  std::optional<ModelLoadConfig::ModelConfig> model;
  // Attributes with asr_attributes count as local even when cloud_inferencing is set, so they
  // search the directory too.
  if (!attributes.IsRemote()) {
    model = FindLocalModel(models_dir, attributes.model_type);
  } else if (!audio.model_name.empty()) {
    model = ModelLoadConfig::ModelConfig{.ml_model_key = audio.model_name,
                                         .use_pcm16 = audio.cloud_inferencing_params.use_pcm16,
                                         .feature_key = attributes.feature_key,
                                         .feature_name = attributes.feature_name,
                                         .parent_feature_key = attributes.parent_feature_key};
  }
  // Two ways lead here: no usable local model was found, or a remote product came without a model
  // name.
  if (!model) throw std::runtime_error("RawAudioConverterEngine::Start: Failed to load model");
  const bool accent = attributes.model_type == ModelType::AccentTranslation;
  return ModelLoadConfig::ForModel(DeviceType::Microphone, attributes.model_type,
                                   accent ? kAccentBlockMs : kBlockMs, true, std::move(*model));
}

// An engine between rates that can't be converted would stay silent for good.
void RequireConvertible(int from_rate, int to_rate, const char* refusal) {
  // The division comes last, so that a rate of 0 is refused before it can divide. The ratio is
  // output over input, as libsamplerate wants it: from 16000 to 48000 it is 3.
  if (from_rate > 0 && to_rate > 0 && src_is_valid_ratio(static_cast<double>(to_rate) / from_rate)) return;
  Log().error("{}", refusal);
  throw std::runtime_error(refusal);
}

}  // namespace

// The order of the steps matters: callbacks first, then the model, then the rates, and last the
// source and sink that are built from those rates. Both are optional members because their rates
// are unknown until the model is loaded. An exception at any step leaves no engine, and the
// members made so far are destroyed.
RawAudioConverterEngine::RawAudioConverterEngine(const InitParamsBase& params,
                                                 const AudioProcessorAttributes& attributes,
                                                 const ConverterFactory& make_converter)
    : pipeline_state_(std::make_shared<std::atomic<PipelineState>>(PipelineState::UNKNOWN)),
      converter_(make_converter(attributes.IsRemote() ? InferenceType::Remote : InferenceType::Local,
                                DeviceType::Microphone, params.storage_dir,
                                attributes.host.audio_attributes.sampling_rate)) {
  const AudioAttributes& audio = attributes.host.audio_attributes;
  Log().info("RawAudioConverterEngine::Start: channel_count'{}' model_type:'{}' sampling_rate:'{}'",
             audio.channels, GetEnumName(attributes.model_type), audio.sampling_rate);
  // Set before the load, so that a change of state during loading already reaches the host and
  // GetPipelineState.
  ConnectReports(attributes);
  converter_->LoadUnifiedModel(WhatToLoad(params.models_dir, attributes));
  converter_->SetTalvoMicStatus(true);

  const int in_rate = converter_->GetInputFrequency();
  const int out_rate = converter_->GetOutputFrequency();
  // With a host rate of 0 and a converter that gives 16000, the host gets 16000 and the output
  // side needs no change of rate.
  const int host_rate = audio.sampling_rate == 0 ? out_rate : static_cast<int>(audio.sampling_rate);
  // Sound crosses twice, from the host's rate to the converter's input and from its output back to
  // the host's, so both ways are checked before anything is built on them.
  RequireConvertible(host_rate, in_rate, "RawAudioConverterEngine: Invalid NNF input frequency");
  RequireConvertible(out_rate, host_rate, "RawAudioConverterEngine: Invalid NNF output frequency");
  // A channel count of 0 is taken as 1, so the format has at least one channel.
  format_ = {.sample_rate = static_cast<std::uint32_t>(host_rate),
             .channels = std::max<std::size_t>(audio.channels, 1)};
  source_.emplace(format_, in_rate);
  sink_.emplace(out_rate, format_);
}

// What the callbacks hold outlives the engine, so that a late report does no harm.
void RawAudioConverterEngine::ConnectReports(const AudioProcessorAttributes& attributes) {
  // The names are bound by position, so reordering the members of ProcessorAttributes would change
  // what they stand for here.
  const auto& [audio, asr, translation] = attributes.host;
  ConverterCallbacks callbacks;
  // Holds a share of the state and a copy of the host's function instead of the engine's this
  // pointer.
  callbacks.pipeline_state = [state = pipeline_state_, notify = audio.audio_pipeline_state_notify](
                                 PipelineState now, DeviceType) {
    *state = now;
    // The new state is stored by now, so a host that asks GetPipelineState from its notification
    // does not see the state before.
    Log().info("RawAudioConverterEngine: Pipeline state changed to {}", static_cast<int>(now));
    // The host's function takes an rvalue, so it gets a temporary copy.
    if (notify) notify(PipelineState{now});
  };
  // Without a callback from the host no transcript function is set, and no text is parsed in vain.
  if (translation && translation->callback) {
    callbacks.transcript = [callback = translation->callback](const std::string& text, DeviceType) {
      // Text that is no transcript gives nothing and stops here.
      if (std::optional<TextFrame> transcript = ParseLtTranscript(text)) callback(std::move(*transcript));
    };
  }
  converter_->SetCallbacks(std::move(callbacks));
}

RawAudioConverterEngine::~RawAudioConverterEngine() {
  // A frame under way holds this mutex, so the members outlast it. The lock is released at the end
  // of this body, before the members go, so no new call may begin once destruction has.
  const std::lock_guard lock(mutex_);
  Log().info("RawAudioConverterEngine::~RawAudioConverterEngine");
}

AudioFrame RawAudioConverterEngine::ProcessFrame(const AudioFrame& frame) {
  const std::lock_guard lock(mutex_);
  // The output side is asked only after the input side took the frame. A throw on the way in
  // therefore gives silence at once.
  const std::optional<AudioFrame> converted =
      ProcessRawInSamples(frame) ? ProcessRawOutSamples(frame.frame_count) : std::nullopt;
  // Silence has a frame_count of 0, yet its samples can be read for the length that was asked for.
  return converted ? *converted : sink_->Silence(frame.frame_count);
}

bool RawAudioConverterEngine::ProcessRawInSamples(const AudioFrame& frame) try {
  converter_->ProcessSamples(true, source_->Convert(frame));
  return true;
} catch (const std::exception& error) {
  // std::exchange gives the old flag and sets it, so the first exception finds false and is
  // logged, and later ones find true. Nothing resets the flag. ProcessFrame holds the mutex, so a
  // plain bool is enough.
  if (!std::exchange(input_failed_, true))
    Log().error("RawAudioConverterEngine::ProcessRawInSamples {}", error.what());
  return false;
}

std::optional<AudioFrame> RawAudioConverterEngine::ProcessRawOutSamples(std::size_t frame_count) try {
  const std::span<float> room = sink_->Room(frame_count);
  // An empty room ends the call before the converter is asked. A converter that returns false has
  // nothing to give for this frame, which is no failure and is not logged.
  if (room.empty() || !converter_->GetProcessedSamples(true, room)) return std::nullopt;
  // Comes after GetProcessedSamples, because it hands out what was just written into the room.
  return sink_->Frame();
} catch (const std::exception& error) {
  if (!std::exchange(output_failed_, true))
    Log().error("RawAudioConverterEngine::ProcessRawOutSamples {}", error.what());
  return std::nullopt;
}

}  // namespace talvo
