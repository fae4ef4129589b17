// In three parts: loading, what the audio thread does, what the worker does.
#include "audio/converter/voice_converter_local.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "catalogue/model_config.h"
#include "catalogue/model_files.h"
#include "common/log.h"
#include "common/speaker_identity.h"

namespace talvo {
namespace {

constexpr const char* kBlockLengthKey = "BufferSizeMilliSeconds";

// How much sound waits at least before and after the conversion. A busy machine may keep the model or the
// host from running for almost so long, and what is said meanwhile must find room.
constexpr int kRingMs = 500;

// A model that fails once mostly fails for every block.
constexpr int kBetweenFailuresMs = 60'000;

// The block length that a model file asks for, or 0.
int BlockMilliseconds(const std::string& file) {
  try {
    const nlohmann::json metadata = nlohmann::json::parse(ReadFileMetadata(file));
    const auto length = metadata.find(kBlockLengthKey);
    if (length == metadata.end() || length->is_null()) return 0;
    // Asked for an int, the JSON library would take true and false as well.
    return static_cast<int>(length->get<std::int64_t>());
  } catch (const std::exception& error) {
    Log().warn("VoiceConverterLocal: Failed to parse model metadata: {}", error.what());
    return 0;
  }
}

void Require(const nn::Result<void>& result) {
  if (!result.ok()) throw nn::Exception(result.error());
}

template <typename T>
int ValueOrZero(const nn::Result<T>& result) {
  return result.ok() ? static_cast<int>(result.value()) : 0;
}

// A sample that is no finite number would spread to all that is computed from it: in the model, and in what
// the host does with the sound.
void SilenceWrongSamples(std::span<float> samples) {
  std::ranges::replace_if(
      samples, [](float sample) { return !std::isfinite(sample); }, 0.0F);
}

}  // namespace

VoiceConverterLocal::VoiceConverterLocal(DeviceType device, std::unique_ptr<nn::IVoiceConverter> model)
    : device_(device), model_(std::move(model)), monitor_(GetEnumName(device)) {
  Log().info("VoiceConverterLocal: Constructor for {} device", GetEnumName(device));
}

VoiceConverterLocal::~VoiceConverterLocal() {
  StopWorker();
}

void VoiceConverterLocal::LoadUnifiedModel(const ModelLoadConfig& config) {
  if (config.model_type == ModelType::LanguageTranslation) {
    Log().error("VoiceConverterLocal: Language Translation not supported for local inference");
    throw std::runtime_error("Language Translation requires remote inference");
  }
  if (!config.model_config) {
    constexpr const char* kMessage = "VoiceConverterLocal: Model config required for local inference";
    Log().error(kMessage);
    throw std::runtime_error(kMessage);
  }
  const int wanted_ms = BlockMilliseconds(config.model_config->file);
  const int block_ms = wanted_ms > 0 ? wanted_ms : config.proc_buf_ms;

  StopWorker();
  in_rate_ = out_rate_ = 0;
  LoadModel(*config.model_config, block_ms);
  const int in_rate = ValueOrZero(model_->GetInputFrequency());
  const int out_rate = ValueOrZero(model_->GetOutputFrequency());
  block_size_ = AudioUtils::SamplesIn(block_ms, in_rate);
  input_.Reallocate(AudioUtils::SamplesIn(kRingMs, in_rate));
  output_.Restart(kRingMs, out_rate);
  // No sound would ever come out of such a model.
  if (block_size_ == 0 || block_size_ > input_.Free() || out_rate == 0)
    throw nn::Exception(nn::ErrorCode::INVALID_METADATA);
  SetLongestBlock(block_size_);
  monitor_.Configure(block_ms);
  raw_reader_.emplace(in_rate, out_rate);
  original_.emplace(in_rate, out_rate);
  in_rate_ = in_rate;
  out_rate_ = out_rate;
  StartWorker();
}

void VoiceConverterLocal::LoadModel(const ModelLoadConfig::ModelConfig& config, int block_ms) {
  const auto log = [&](const std::string& how) {
    Log().info("LoadUnifiedModel file:'{}' key:'{}' procBufMS:{} {}", config.file, config.key, block_ms, how);
  };
  if (const ModelConfigOverrides* overrides = config.overrides) {
    log(fmt::format("with overrides - provider:{} threads:{} speakerId:{}", GetEnumName(overrides->provider),
                    overrides->num_threads, overrides->speaker_id));
    const nn::SpeakerEmbeddingInfo speaker{.speaker = overrides->speaker_id, .valid = true};
    const nn::LoadModelOptions options{.provider = overrides->provider == Provider::OV
                                                       ? nn::ExecutionProvider::OPENVINO
                                                       : nn::ExecutionProvider::CPU,
                                       .num_threads = overrides->num_threads};
    Require(model_->LoadUnifiedModel(config.file, config.key, &speaker, &options));
  } else if (config.speaker_info && ContainsValidSpeakerInfo(*config.speaker_info)) {
    const int* id = std::get_if<int>(&config.speaker_info->speaker);
    log(id ? fmt::format("with Speaker Id:{}", *id) : "with Speaker Embedding");
    Require(model_->LoadUnifiedModel(config.file, config.key, config.speaker_info, nullptr));
  } else {
    log("using model defaults");
    Require(model_->LoadUnifiedModel(config.file, config.key));
  }
}

void VoiceConverterLocal::UnloadModel() {
  StopWorker();
  in_rate_ = out_rate_ = 0;
  if (const nn::Result<void> result = model_->UnloadModel(); !result.ok())
    Log().error("VoiceConverterLocal::UnloadModel failed: {}", nn::to_string(result.error()));
}

bool VoiceConverterLocal::UpdateLanguageConfig(const LanguageTranslationConfig&) {
  Log().warn(
      "VoiceConverterLocal::UpdateLanguageConfig: Language Translation not supported for local inference");
  return false;
}

// The model refuses longer ones, and would take the original for the converted sound.
void VoiceConverterLocal::SetLongestBlock(std::size_t size) {
  const auto limit = std::min<std::size_t>(size, std::numeric_limits<std::uint16_t>::max());
  if (const auto result = model_->SetMaxBufferSize(static_cast<std::uint16_t>(limit)); !result.ok())
    Log().error("VoiceConverterLocal::SetMaxBufferSize failed: {}", nn::to_string(result.error()));
}

// ---- The audio thread ------------------------------------------------------------------------------------

void VoiceConverterLocal::ProcessSamples(bool synth_enabled, std::span<const float> samples) {
  converting_ = synth_enabled;
  if (!input_.Push(samples)) ++input_drops_;
  if (synth_enabled && input_.Size() >= block_size_) block_ready_.Post();
}

bool VoiceConverterLocal::GetProcessedSamples(bool synth_enabled, std::span<float> out) {
  if (stopped_) return false;
  if (synth_enabled) return output_.Pop(out);
  output_.Drop();
  const std::lock_guard lock(input_reader_mutex_);
  return raw_reader_->Read(input_, out);
}

// ---- The worker ------------------------------------------------------------------------------------------

void VoiceConverterLocal::StartWorker() {
  stopped_ = false;
  failures_ = platform::RateLimiter(kBetweenFailuresMs);
  // The thread needs no memory but this. Rounding may make the original longer by one sample.
  std::vector<float> block(std::max(block_size_, original_->Reserve(2 * block_size_)));
  worker_.emplace("TalvoVoiceTd", [this, block = std::move(block)]() mutable { RunWorker(block); });
}

void VoiceConverterLocal::StopWorker() {
  stopped_ = true;
  block_ready_.Post();
  worker_.reset();
}

void VoiceConverterLocal::RunWorker(std::vector<float>& block) {
  // Or, on a machine with no idle core, the model would run in the middle of the audio thread's call.
  WakeWithoutPreempting(std::this_thread::get_id());
  while (!stopped_) {
    block_ready_.Wait();
    while (!stopped_ && TakeBlock(block)) ConvertBlock(block);
  }
  Log().info("VoiceConverterLocal::RunNNThread: {} Ringbuffer drops input={} output={} Exiting..",
             GetEnumName(device_), input_drops_.exchange(0), std::exchange(output_drops_, 0));
}

bool VoiceConverterLocal::TakeBlock(std::vector<float>& block) {
  block.resize(block_size_);
  const std::lock_guard lock(input_reader_mutex_);
  return converting_ && input_.Pop(block);
}

void VoiceConverterLocal::ConvertBlock(std::vector<float>& block) {
  SilenceWrongSamples(block);
  nn::Result<void> result;
  {
    const PerfMonitor::Snapshot timing(monitor_);
    result = model_->ProcessSamples(block);
  }
  if (!result.ok()) {
    LogFailure(result.error());
    ReplaceByOriginal(block);
  }
  SilenceWrongSamples(block);
  if (!output_.Push(block)) ++output_drops_;
}

void VoiceConverterLocal::LogFailure(nn::ErrorCode error) {
  const int skipped = failures_.Check();
  if (skipped < 0) return;
  Log().error("VoiceConverterLocal::RunNNThread: {} ProcessSamples failed err = {}", GetEnumName(device_),
              nn::to_string(error));
  if (skipped > 0)
    Log().error("VoiceConverterLocal::RunNNThread: {} {} similar lines skipped", GetEnumName(device_),
                skipped);
}

// The model has left the block as it was, at the rate at which it came in.
void VoiceConverterLocal::ReplaceByOriginal(std::vector<float>& block) {
  const std::span<const float> original = original_->Convert(block);
  if (original.data() != block.data()) block.assign(original.begin(), original.end());
}

}  // namespace talvo
