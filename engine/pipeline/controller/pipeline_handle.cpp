// Puts the graph of one direction together, and passes commands to its nodes.
#include "pipeline/controller/pipeline_handle.h"

#include <chrono>
#include <cstddef>
#include <utility>
#include <vector>

#include "common/log.h"
#include "common/time.h"
#include "samples/resampler.h"

namespace talvo {
namespace {

using pipeline::AudioBufferPool;
using pipeline::ControlFrame;
using pipeline::ResamplerProcessor;

constexpr std::size_t kPoolSize = 256;
constexpr std::size_t kMaxSamples = 4096;
constexpr std::uint32_t kTargetChannels = 1;
// A pushed block needs two buffers, and has given them back when the push returns.
constexpr std::size_t kInputPoolSize = 2;
constexpr std::size_t kMaxInputSamples = 65'536;  // 100 ms of stereo at 192 kHz, and some more
// A longer speech is cut, so that its transcript doesn't wait for ever.
constexpr std::uint32_t kMaxSegmentDurationMs = 25'000;

}  // namespace

// ---- The graph -------------------------------------------------------------------------------------------

void PipelineHandle::Build(Parts parts) {
  const std::string name = device_ == DeviceType::Speaker ? "QSIPipelineRender" : "QSIPipelineCapture";
  Log().debug("QSIController::BuildPipeline device_type:{} name:'{}'", GetEnumName(device_), name);
  if (parts.vad_model.processor) {
    parts.vad_model.processor->SetMaxSegmentDurationMs(kMaxSegmentDurationMs);
    Log().info("QSIController::BuildPipeline {} max_segment_duration={}ms", name, kMaxSegmentDurationMs);
  }
  // Read here because AddSoundStages() moves the model away. The input resampler converts to this
  // rate, and Flush() measures its silence by it.
  vad_rate_ = parts.vad_model.sample_rate;
  Log().info("QSIController::BuildPipeline {} vad_rate={} stt_rate={} post_vad_resampler={}", name, vad_rate_,
             parts.stt_rate, vad_rate_ != parts.stt_rate);

  pipeline_ = std::make_unique<pipeline::Pipeline>(name, kPoolSize, kMaxSamples);
  pipeline::AudioSource& source = AddInput();
  AddSoundStages(parts);
  AddTextStages(parts);
  Log().debug("QSIController::BuildPipeline completed for {}", name);

  // The source is published last. Until then PushAudio() finds null and drops its samples, so none
  // can enter a graph that is only half linked.
  const std::lock_guard lock(source_mutex_);
  source_ = &source;
}

// The audio thread has a pool of its own. In the pipeline's it would have to allocate buffers anew that have
// held whole segments.
pipeline::AudioSource& PipelineHandle::AddInput() {
  const std::shared_ptr<AudioBufferPool> pool = AudioBufferPool::Create(kInputPoolSize, kMaxInputSamples);
  auto& source = pipeline_->Add<pipeline::AudioSource>("PassThroughSource", pool);
  input_resampler_ = &pipeline_->Add<ResamplerProcessor>(
      "InputResampler", pool, std::make_unique<SrcResampler>(), vad_rate_, kTargetChannels);
  pipeline_->Link(source, *input_resampler_);
  return source;
}

// Needs the input resampler, so AddInput() comes first. The text stages in turn link to the STT
// node that is made here.
void PipelineHandle::AddSoundStages(Parts& parts) {
  vad_ =
      &pipeline_->Add<pipeline::VadSegmenter>("VadSegmenter", std::move(parts.vad_model), pipeline_->Pool());
  stt_ = &pipeline_->Add<pipeline::SttProcessor>("Asr", std::move(parts.stt_model));
  vad_->SetControlTarget(stt_);
  vad_->SetEventCallback(std::move(parts.on_vad_event));
  pipeline_->Link(*input_resampler_, *vad_);
  // With both models at 16000 Hz, for instance, segments go straight to the STT node. With 8000
  // and 16000 they pass through a second resampler.
  if (vad_rate_ == parts.stt_rate) return pipeline_->Link(*vad_, *stt_);

  auto& resampler =
      pipeline_->Add<ResamplerProcessor>("PostVadResampler", pipeline_->Pool(),
                                         std::make_unique<SrcResampler>(), parts.stt_rate, kTargetChannels);
  pipeline_->Link(*vad_, resampler);
  pipeline_->Link(resampler, *stt_);
}

// With redaction the sink is linked behind the PII node alone, so unredacted turns don't reach it.
// The raw text takes a side path through FileUnredactedText(), from where the transcript callback
// can fetch it.
void PipelineHandle::AddTextStages(Parts& parts) {
  const bool outbound = device_ == DeviceType::Microphone;
  sink_ = &pipeline_->Add<pipeline::SttCallbackSink>("SttCallbackSink", DirectionOf(device_),
                                                     std::move(parts.on_transcript));
  if (parts.pii_context) {
    pii_ = &pipeline_->Add<pipeline::PiiProcessor>(
        "Pii", parts.pii_context, outbound, std::bind_front(&PipelineHandle::FileUnredactedText, this));
    pipeline_->Link(*stt_, *pii_);
    pipeline_->Link(*pii_, *sink_);
  } else {
    pipeline_->Link(*stt_, *sink_);
  }
  if (parts.eoc_context) {
    // Linked to the STT node and not to the PII node, so the end of the call is looked for in the
    // text as it was before redaction.
    pipeline_->Link(*stt_, pipeline_->Add<pipeline::EocProcessor>("Eoc", parts.eoc_context, outbound,
                                                                  std::move(parts.on_eoc_candidate)));
  }
}

void PipelineHandle::Release() {
  {
    // Waits for a push that is under way. Later ones find null, so none can touch the source while
    // the pipeline is destroyed.
    const std::lock_guard lock(source_mutex_);
    source_ = nullptr;
  }
  pipeline_.reset();
  input_resampler_ = nullptr;
  vad_ = nullptr;
  stt_ = nullptr;
  // Build() sets this one only when there is a PII context. A pointer left from the last pipeline
  // would be taken for a node of the next.
  pii_ = nullptr;
  sink_ = nullptr;
  // Needs no lock: the node that files these texts has gone with the pipeline.
  unredacted_texts_.clear();
}

// ---- Sound and commands ----------------------------------------------------------------------------------

void PipelineHandle::PushAudio(std::span<const float> samples, std::uint32_t sample_rate,
                               std::uint32_t channels, const std::atomic<bool>& accepted) {
  const std::lock_guard lock(source_mutex_);
  if (source_ && accepted) source_->PushAudio(samples, sample_rate, channels);
}

void PipelineHandle::Start(const std::stop_token& abandoned) {
  if (pipeline_) pipeline_->Start(abandoned);
}

void PipelineHandle::Stop() {
  if (pipeline_) pipeline_->Stop();
}

void PipelineHandle::SetContextTag(const std::string& tag) {
  if (pipeline_) vad_->SetContextTag(tag);
}

// The order matters: first the loss of the real sound is counted, then the silence is pushed, then
// the turn is closed. The source lock keeps the audio thread from pushing anything in between.
std::chrono::milliseconds PipelineHandle::Flush() {
  if (!pipeline_) return {};
  // The model's decisions lag behind the sound; 200 ms of silence bring out the last ones.
  const std::vector<float> silence(vad_rate_ / 5);
  std::chrono::milliseconds lost;
  {
    const std::lock_guard lock(source_mutex_);
    // Read before the silence goes in. If the segmenter has lost 120 ms and the STT stage 300 ms,
    // the result is 420 ms, and both begin to count anew.
    lost = vad_->TakeLostSound() + stt_->TakeLostSound();
    // Already at the model's rate and in one channel: at 16000 Hz these are 3200 samples. They
    // come all at once, so some may be counted as lost.
    source_->PushAudio(silence, vad_rate_, kTargetChannels);
    vad_->TakeLostSound();  // nobody misses the silence
    input_resampler_->On(ControlFrame{
        .kind_ = ControlFrame::Kind::Reset});  // what it has kept of this call must not begin the next one
  }
  vad_->SetIsLast();
  return lost;
}

// Resets the two stages that hold sound of a turn. The input resampler is left as it is; Flush()
// resets that one.
void PipelineHandle::ResetPipeline() {
  if (!pipeline_) return;
  vad_->On(ControlFrame{.kind_ = ControlFrame::Kind::Reset});
  stt_->On(ControlFrame{.kind_ = ControlFrame::Kind::Reset});
}

// ---- Texts before their redaction ------------------------------------------------------------------------

void PipelineHandle::FileUnredactedText(pipeline::SystemTime start_time, const std::string& text) {
  // Texts are filed by the PII node but may be taken on a thread of the PII context, hence the
  // lock. A second text with the same start time replaces the first.
  const std::lock_guard lock(unredacted_mutex_);
  unredacted_texts_[start_time] = text;
}

std::string PipelineHandle::TakeUnredactedText(const pipeline::TextFrame& frame) {
  if (!pii_) return {};
  const std::lock_guard lock(unredacted_mutex_);
  // Taking removes the entry, so each text can be had once. The extracted node owns its string,
  // which can therefore be moved out instead of copied.
  if (auto filed = unredacted_texts_.extract(frame.start_time_)) return std::move(filed.mapped());
  Log().warn(
      "QSIController::OnTranscript PII loaded but unredacted text missing for context_tag:'{}' "
      "start_time:'{}'",
      frame.tag_, Time::FormatUtc(frame.start_time_));
  return {};
}

}  // namespace talvo
