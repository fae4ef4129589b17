// Runs a voice model on this machine, in blocks of the length that the model wants.
//
// The audio thread never runs the model. It pushes samples into one ring and takes converted ones from
// another; a worker thread of the converter's own carries blocks from the first ring through the model into
// the second. Sound therefore comes out a block and the model's computing time after it went in. With
// conversion switched off the audio thread reads its own samples back.
//
// When one side has stalled, sound piles up in the rings and comes out so much later. It catches up in the
// next pauses; converted_sound.h tells how.
//
// A pushed block longer than half a second may never fit, and then is always dropped.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "audio/converter/converted_sound.h"
#include "audio/converter/voice_converter.h"
#include "common/threads.h"
#include "metering/perf_monitor.h"
#include "mirvane/mirvane.h"
#include "rate_limiter/rate_limiter.h"
#include "samples/rate_converter.h"
#include "samples/raw_reader.h"
#include "samples/semaphore.h"

namespace talvo {

class VoiceConverterLocal final : public IVoiceConverterBase {
 public:
  explicit VoiceConverterLocal(DeviceType device)
      : VoiceConverterLocal(device,
                            std::unique_ptr<nn::IVoiceConverter>(nn::MirvaneVoiceConverter_Create())) {}
  VoiceConverterLocal(DeviceType device, std::unique_ptr<nn::IVoiceConverter> model);
  ~VoiceConverterLocal() override;

  // Throws nn::Exception when the model can't be loaded; the converter is silent then. Language translation
  // and a missing model are refused with std::runtime_error, and the model before goes on.
  void LoadUnifiedModel(const ModelLoadConfig& config) override;
  void UnloadModel() override;
  void ProcessSamples(bool synth_enabled, std::span<const float> samples) override;
  bool GetProcessedSamples(bool synth_enabled, std::span<float> out) override;
  int GetInputFrequency() override { return in_rate_; }
  int GetOutputFrequency() override { return out_rate_; }
  InferenceType GetConverterType() const override { return InferenceType::Local; }
  // Counts the blocks for which the model took longer than they last.
  std::uint32_t GetDropCountAndReset() override { return monitor_.GetDropCountAndReset(); }
  // Always false, with a warning.
  bool UpdateLanguageConfig(const LanguageTranslationConfig& config) override;

 private:
  void LoadModel(const ModelLoadConfig::ModelConfig& config, int block_ms);
  void SetLongestBlock(std::size_t size);
  void StartWorker();
  void StopWorker();
  void RunWorker(std::vector<float>& block);
  bool TakeBlock(std::vector<float>& block);
  void ConvertBlock(std::vector<float>& block);
  void LogFailure(nn::ErrorCode error);
  void ReplaceByOriginal(std::vector<float>& block);

  const DeviceType device_;
  const std::unique_ptr<nn::IVoiceConverter> model_;
  PerfMonitor monitor_;
  int in_rate_ = 0;
  int out_rate_ = 0;
  std::size_t block_size_ = 0;  // what the model gets at once
  SPSCRingBuffer<float> input_;
  ConvertedSound output_;
  std::optional<RawReader> raw_reader_;  // there while the worker runs
  // The worker reads the input while conversion is on, the audio thread while it is off. During the change
  // both may try.
  std::atomic<bool> converting_ = false;
  std::mutex input_reader_mutex_;

  std::atomic<bool> stopped_ = true;
  std::atomic<std::uint32_t> input_drops_ = 0;  // blocks that found no room
  // The worker's.
  std::uint32_t output_drops_ = 0;
  platform::RateLimiter failures_{0};
  std::optional<RateConverter> original_;  // for blocks that the model can't convert
  Semaphore block_ready_;
  std::optional<Thread> worker_;
};

}  // namespace talvo
