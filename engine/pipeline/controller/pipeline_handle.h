// The pipeline of one direction, as a QSIController holds it. Nodes in brackets are there when they are
// needed and have a model; each line runs on a thread of its own:
//
//   PassThroughSource -> InputResampler ->     the thread that pushes
//   VadSegmenter -> [PostVadResampler] ->
//   Asr ->
//   [Pii] -> SttCallbackSink                   also on the threads of the PII context
//   [Eoc]                                      gets the turns from Asr too
//
// The handle outlives its pipelines. PushAudio() may be called at any time; the controller keeps Build() and
// Release() apart from all else.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>

#include "common/direction.h"
#include "pipeline/graph/audio_source.h"
#include "pipeline/graph/pipeline.h"
#include "pipeline/graph/resampler_processor.h"
#include "pipeline/stages/eoc_processor.h"
#include "pipeline/stages/pii_processor.h"
#include "pipeline/stages/stt_callback_sink.h"
#include "pipeline/stages/stt_processor.h"
#include "pipeline/stages/vad_segmenter.h"
#include "talvo/enums.h"

namespace talvo {

// What reports call the direction.
inline std::string DirectionOf(DeviceType device) {
  return std::string(DirectionName(device));
}

class PipelineHandle {
 public:
  struct Parts {
    pipeline::VadSegmenter::VadModelHandle vad_model;
    SharedModel<nn::ISTT> stt_model;
    std::uint32_t stt_rate = 0;
    std::shared_ptr<pipeline::PiiContext> pii_context;      // null: no redaction
    std::shared_ptr<pipeline::EocCallContext> eoc_context;  // null: nobody looks for the end
    std::function<void(const pipeline::TextFrame&)> on_transcript;
    std::function<void(const pipeline::VadSegmenter::Event&)> on_vad_event;
    std::function<void(const pipeline::EocCandidate&)> on_eoc_candidate;
  };

  explicit PipelineHandle(DeviceType device) : device_(device) {}

  void Build(Parts parts);
  // Ends its threads and destroys the pipeline.
  void Release();
  bool IsBuilt() const { return pipeline_ != nullptr; }
  bool IsStarted() const { return pipeline_ && pipeline_->IsStarted(); }

  // Drops the samples unless `accepted` is set. That is read under the lock that Flush() takes, so that no
  // sound follows a flush for which it was cleared.
  void PushAudio(std::span<const float> samples, std::uint32_t sample_rate, std::uint32_t channels,
                 const std::atomic<bool>& accepted);

  // ---- These do nothing without a pipeline ----

  void Start(const std::stop_token& abandoned);
  void Stop();
  void SetContextTag(const std::string& tag);
  // Has the open turn closed after the sound that has come so far. Returns how much has been lost since the
  // last flush, because it came faster than it could be transcribed.
  std::chrono::milliseconds Flush();
  void ResetPipeline();

  // ---- These only with one ----

  std::uint32_t VadRate() const { return vad_rate_; }
  pipeline::VadSegmenter& Vad() const { return *vad_; }
  const pipeline::SttProcessor& Stt() const { return *stt_; }
  // Of the turns that the STT stage has emitted: those that have got as far as the PII context, if there is
  // one, and those that have been delivered or never will be.
  std::uint32_t TurnsInContext() const { return pii_ ? pii_->TakenCount() : stt_->EmittedCount(); }
  std::uint32_t TurnsDone() const { return sink_->DeliveredCount() + (pii_ ? pii_->DroppedCount() : 0); }

  // For `on_transcript`: what the turn said before its redaction; empty when turns aren't redacted.
  std::string TakeUnredactedText(const pipeline::TextFrame& frame);

 private:
  pipeline::AudioSource& AddInput();
  void AddSoundStages(Parts& parts);
  void AddTextStages(Parts& parts);
  void FileUnredactedText(pipeline::SystemTime start_time, const std::string& text);

  const DeviceType device_;

  std::mutex unredacted_mutex_;
  std::map<pipeline::SystemTime, std::string> unredacted_texts_;  // by the start of their turns

  // The pipeline owns the nodes.
  std::unique_ptr<pipeline::Pipeline> pipeline_;
  pipeline::ResamplerProcessor* input_resampler_ = nullptr;
  pipeline::VadSegmenter* vad_ = nullptr;
  pipeline::SttProcessor* stt_ = nullptr;
  pipeline::PiiProcessor* pii_ = nullptr;
  pipeline::SttCallbackSink* sink_ = nullptr;
  std::uint32_t vad_rate_ = 0;

  std::mutex source_mutex_;  // held only to push one block, or to change the pointer
  pipeline::AudioSource* source_ = nullptr;
};

}  // namespace talvo
