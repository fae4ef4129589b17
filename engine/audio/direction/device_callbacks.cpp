// What the elements' threads do with an engine.
#include "audio/direction/converter_engine.h"

#include <algorithm>

#include "audio/dump/audio_dump_manager.h"
#include "common/log.h"
#include "pipeline/controller/qsi_controller.h"

namespace talvo {
namespace {

// Carries sound between the device threads and the converter behind active_, and passes stream
// errors on to the host's callback. A captured block is cleaned first, and that same block then
// goes to the gain stream, the controller and the converter. Input and output have a mutex each,
// which is only tried, so a device thread gives up its block rather than wait. Exceptions end here
// as a log line and a false result.
bool IsDeviceSource(AudioElementType element) {
  using enum AudioElementType;
  return element == PortAudioSource || element == RtAudioSource || element == FifoSource;
}

}  // namespace

bool ConverterEngine::ProcessRawInSamples(std::span<const float> samples) {
  const std::unique_lock lock(input_mutex_, std::try_to_lock);
  if (!lock || !active_) return false;
  // CleanInput uses mic_pipeline_ without a check, so this has to come before it. The block is
  // dropped, yet counts as handled.
  if (is_microphone_ && !mic_pipeline_) return true;
  try {
    const std::span<const float> block = CleanInput(samples);
    if (agc_enabled_ && streams_.gain) streams_.gain->ProcessAudio(block);
    // Read once, so that the test and the call see the same pointer.
    if (QSIController* const controller = qsi_controller_)
      controller->PushAudio(Direction(), block.data(), block.size(), in_sample_rate_, 1);
    if (is_microphone_) Dump("mic_pre_inference", block, in_sample_rate_, 1);
    active_->ProcessSamples(synthesis_enabled_, block);
    return true;
  } catch (const std::exception& error) {
    Log().error("ConverterEngine::ProcessRawInSamples {}", error.what());
    return false;
  }
}

// To mono at the converter's rate. The speaker's source is opened at that rate; a microphone has its own.
std::span<const float> ConverterEngine::CleanInput(std::span<const float> samples) {
  // Recorded before the mix to mono, hence with the device's own rate and channel count.
  Dump(is_microphone_ ? "mic_unprocessed" : "spk_unprocessed", samples,
       is_microphone_ ? mic_pipeline_->DeviceRate() : in_sample_rate_, input_channels_);
  const std::span<const float> mono = AudioUtils::ToMono(samples, input_channels_, mono_);
  return is_microphone_ ? mic_pipeline_->RunMicAecPipeline(mono) : mono;
}

bool ConverterEngine::ProcessRawOutSamples(std::span<float> out) {
  // Silence comes first, so that a missed lock or a missing converter doesn't leave old data in
  // the device's buffer.
  std::ranges::fill(out, 0.0F);
  const std::unique_lock lock(output_mutex_, std::try_to_lock);
  if (!lock || !active_) return false;
  try {
    const bool ready = active_->GetProcessedSamples(synthesis_enabled_, out);
    // Recorded also when the converter had nothing ready.
    Dump(is_microphone_ ? "mic_processed" : "spk_processed", out, out_sample_rate_, 1);
    return ready;
  } catch (const std::exception& error) {
    Log().error("ConverterEngine::ProcessRawOutSamples {}", error.what());
    return false;
  }
}

void ConverterEngine::Dump(std::string_view stage, std::span<const float> samples, int sample_rate,
                           int channels) const {
  AudioDumpManager::GetInstance().ProcessAudio(stage, samples, sample_rate, channels, !is_microphone_);
}

void ConverterEngine::OnStreamError(AudioElementType element, AudioStreamError error,
                                    const std::string& text) {
  // An error that arrives while the pipeline isn't running is dropped without a log line.
  if (!IsPipelineRunning()) return;
  Log().error("ConverterEngine::OnStreamError() type:{} error:{} text:'{}'", GetEnumName(element),
              GetEnumName(error), text);
  if (!on_stream_error_) return;
  // Decides both the reported device type and which current device is looked up: FifoSource gives
  // Microphone, an element outside the three gives Speaker.
  const bool source = IsDeviceSource(element);
  on_stream_error_({.device_type = source ? DeviceType::Microphone : DeviceType::Speaker,
                    .error = error,
                    .device_id = GetCurrentDevice(source),
                    .error_msg = text});
}

}  // namespace talvo
