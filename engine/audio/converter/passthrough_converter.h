// The converter that changes nothing but the sample rate.
#pragma once

#include <atomic>

#include "audio/converter/voice_converter.h"
#include "samples/raw_reader.h"

namespace talvo {

class PassthroughVoiceConverter final : public IVoiceConverterBase {
 public:
  PassthroughVoiceConverter(int input_rate, int output_rate);

  // There is nothing to load.
  void LoadUnifiedModel(const ModelLoadConfig& config) override;
  void UnloadModel() override { ring_.Reset(); }
  void ProcessSamples(bool synth_enabled, std::span<const float> samples) override;
  bool GetProcessedSamples(bool synth_enabled, std::span<float> out) override;
  int GetInputFrequency() override { return input_rate_; }
  int GetOutputFrequency() override { return output_rate_; }
  InferenceType GetConverterType() const override { return InferenceType::Local; }
  std::uint32_t GetDropCountAndReset() override { return drops_.exchange(0); }

 private:
  const int input_rate_;
  const int output_rate_;
  SPSCRingBuffer<float> ring_;
  RawReader reader_;
  std::atomic<std::uint32_t> drops_ = 0;  // blocks that found no room
};

}  // namespace talvo
