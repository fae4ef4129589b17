// Streams begin and end at their marks; in between, what the model finds becomes turns.
#include "pipeline/stages/vad_segmenter.h"

#include <algorithm>
#include <exception>
#include <filesystem>
#include <utility>

#include "common/log.h"
#include "common/time.h"

namespace talvo::pipeline {
namespace {

constexpr std::uint32_t kChunksPerSecond = 10;

SystemTime Now() {
  return std::chrono::system_clock::now();
}

}  // namespace

// ---- The model -------------------------------------------------------------------------------------------

bool LooksLikeModelFile(const std::string& path) {
  return std::filesystem::path(path).extension() == ".hdf5";
}

VadSegmenter::VadModelHandle VadSegmenter::LoadVadModel(const std::string& path, const std::string& key) {
  VadModelHandle model{std::unique_ptr<nn::IVadProcessor>(nn::MirvaneVadProcessor_Create())};
  if (!model.processor) {
    Log().error("[VadSegmenter] Failed to create IVadProcessor backend.");
    return model;
  }
  if (!LooksLikeModelFile(path)) {
    Log().warn(
        "[VadSegmenter] '{}' is not a model file. VAD inference disabled until a model path is provided.",
        path);
    return model;
  }
  if (const nn::Result<void> loaded = model.processor->LoadUnifiedModel(path, key); !loaded.ok()) {
    Log().error("[VadSegmenter] Failed to load VAD model '{}' key '{}': {}", path, key,
                nn::to_string(loaded.error()));
    return model;
  }
  // A lower rate would make chunks of no samples.
  if (const auto rate = model.processor->GetInputFrequency(); rate.ok() && rate.value() >= kChunksPerSecond) {
    model.sample_rate = rate.value();
  } else {
    Log().warn("[VadSegmenter] GetInputFrequency failed for key '{}', using default {}", key,
               kDefaultSampleRate);
  }
  Log().info("[VadSegmenter] model key '{}' input frequency: {} Hz", key, model.sample_rate);
  return model;
}

VadSegmenter::VadSegmenter(VadModelHandle model, std::shared_ptr<AudioBufferPool> pool)
    : AsyncBufferedProcessor("TalvoQsiVadTd", std::move(pool),
                             {.chunk_samples = model.sample_rate / kChunksPerSecond,
                              .ring_samples = model.sample_rate,
                              .sample_rate = model.sample_rate}),
      vad_(std::move(model.processor)),
      sample_rate_(model.sample_rate) {
  Log().info("[VadSegmenter] sample_rate={} chunk_samples={}", sample_rate_, sample_rate_ / kChunksPerSecond);
  if (vad_) vad_->SetOnSpeechDetectedCallback([this] { OnSpeechDetected(); });
}

// ---- Marks are set ---------------------------------------------------------------------------------------

void VadSegmenter::SetContextTag(std::string tag) {
  const std::lock_guard lock(tag_mutex_);
  Log().debug("[VadSegmenter] SetContextTag pending='{}' (current='{}')", tag, current_tag_);
  marks_.push_back({WritePosition(), std::move(tag)});
}

void VadSegmenter::SetIsLast() {
  const std::lock_guard lock(tag_mutex_);
  Log().debug("[VadSegmenter::SetIsLast] current_tag='{}' post_flush={}", current_tag_, post_flush_.load());
  marks_.push_back({WritePosition(), std::nullopt});
  Wake();
}

bool VadSegmenter::WaitForFlush(std::chrono::milliseconds timeout, const std::stop_token& stop) {
  std::unique_lock lock(tag_mutex_);
  const bool complete = flush_cv_.wait_for(lock, stop, timeout,
                                           [this] { return std::ranges::none_of(marks_, &Mark::IsFlush); });
  Log().debug("[VadSegmenter::WaitForFlush] result={} current_tag='{}' post_flush={}", complete, current_tag_,
              post_flush_.load());
  return complete;
}

// ---- The worker comes to them ----------------------------------------------------------------------------

std::optional<std::uint64_t> VadSegmenter::NextCut() {
  const std::lock_guard lock(tag_mutex_);
  const auto flush = std::ranges::find_if(marks_, &Mark::IsFlush);
  return flush == marks_.end() ? std::nullopt : std::optional(flush->position);
}

void VadSegmenter::ProcessChunk(std::span<const float> chunk, std::span<float>) {
  if (std::optional<std::string> tag = TakeDueTag()) ApplyPendingContextTag(std::move(*tag));
  const bool end_of_stream = IsFlushDue();
  if (!post_flush_) {
    samples_since_start_ += chunk.size();
    stream_origin_ = Now() - std::chrono::milliseconds(StreamMs());
    RunVad(chunk, end_of_stream);
  }
  if (end_of_stream) CompleteFlush();
}

// The last of the tags that were set before this chunk was complete. A tag at the very end of the chunk is
// the next chunk's, unless its stream ends there as well.
std::optional<std::string> VadSegmenter::TakeDueTag() {
  const std::lock_guard lock(tag_mutex_);
  const auto flush = std::ranges::find_if(marks_, &Mark::IsFlush);
  const bool ends_here = flush != marks_.end() && flush->position <= ReadPosition();
  std::optional<std::string> tag;
  while (!marks_.empty() && marks_.front().tag && (ends_here || marks_.front().position < ReadPosition())) {
    tag = std::move(marks_.front().tag);
    marks_.pop_front();
  }
  return tag;
}

bool VadSegmenter::IsFlushDue() {
  const std::lock_guard lock(tag_mutex_);
  return !marks_.empty() && marks_.front().IsFlush() && marks_.front().position <= ReadPosition();
}

void VadSegmenter::ApplyPendingContextTag(std::string tag) {
  if (samples_since_start_ > 0) {
    Log().warn("[VadSegmenter::ProcessChunk] applying pending tag mid-stream (current='{}')", current_tag_);
    EmitEndTurn(TimeAt(StreamMs()), true);
  }
  FindSegments({}, true);
  ForgetStream();
  post_flush_ = false;
  const std::lock_guard lock(tag_mutex_);
  Log().debug("[VadSegmenter] tag '{}' -> '{}'", current_tag_, tag);
  current_tag_ = std::move(tag);
}

void VadSegmenter::CompleteFlush() {
  Log().debug(
      "[VadSegmenter::RunVad] flushing: setting post_flush=true, flush_complete=true, current_tag='{}'",
      current_tag_);
  ForgetStream();
  post_flush_ = true;
  const std::lock_guard lock(tag_mutex_);
  marks_.pop_front();
  flush_cv_.notify_all();
}

// Tags that are waiting stay. The end of a stream whose sound has just been discarded is complete with that.
void VadSegmenter::OnReset() {
  Log().debug("[VadSegmenter::OnReset] clearing state (current_tag='{}' post_flush={})", current_tag_,
              post_flush_.load());
  ForgetStream();
  post_flush_ = false;
  const std::lock_guard lock(tag_mutex_);
  current_tag_.clear();
  std::erase_if(marks_,
                [this](const Mark& mark) { return mark.IsFlush() && mark.position <= ReadPosition(); });
  flush_cv_.notify_all();
}

void VadSegmenter::ForgetStream() {
  if (vad_) vad_->ResetStates();
  samples_since_start_ = 0;
  in_turn_ = false;
}

// ---- Turns -----------------------------------------------------------------------------------------------

void VadSegmenter::RunVad(std::span<const float> chunk, bool end_of_stream) {
  if (end_of_stream) {
    Log().debug("[VadSegmenter::RunVad] end_audio_stream=true current_tag='{}' post_flush={}", current_tag_,
                post_flush_.load());
  }
  std::vector<nn::SpeechSegment> segments = FindSegments(chunk, end_of_stream);
  if (segments.empty()) return;

  EmitStartTurn(TimeAt(segments.front().start_ms));
  for (nn::SpeechSegment& segment : segments) EmitSegment(segment);
  // After a cut in the middle of speech the transcript is closed, but listeners hear of no end.
  const bool goes_on = segments.back().forced && !end_of_stream;
  const SystemTime end = TimeAt(segments.back().end_ms);
  EmitEndTurn(end, !goes_on);
  if (goes_on) {
    in_turn_ = true;
    EmitEvent(EventType::Start, end);
  }
}

// Failures aren't logged: a model that didn't load, which the log has told, fails ten times a second.
std::vector<nn::SpeechSegment> VadSegmenter::FindSegments(std::span<const float> samples,
                                                          bool end_of_stream) {
  if (!vad_) return {};
  try {
    auto found = vad_->ProcessAudio({samples.begin(), samples.end()}, end_of_stream);
    return found.ok() ? std::move(found).value() : std::vector<nn::SpeechSegment>();
  } catch (const std::exception&) {
    return {};
  }
}

// The model knows of speech long before it has a segment.
void VadSegmenter::OnSpeechDetected() {
  if (std::exchange(in_turn_, true)) return;
  Log().info("[VadSegmenter] speech onset detected (early), context_tag='{}'", current_tag_);
  EmitEvent(EventType::Start, Now());
}

void VadSegmenter::EmitSegment(nn::SpeechSegment& segment) {
  // The stream's origin moves when sound comes in a burst or the clock is set, but later stages order turns
  // by their start times.
  const SystemTime start =
      std::max(TimeAt(segment.start_ms), last_segment_start_ + std::chrono::milliseconds(1));
  const SystemTime end = start + std::chrono::milliseconds(segment.end_ms - segment.start_ms);
  last_segment_start_ = start;
  if (segment.forced) {
    Log().warn("[VadSegmenter] force-chunked segment: start={} end={} samples={} context_tag='{}'",
               Time::FormatUtc(start), Time::FormatUtc(end), segment.samples.size(), current_tag_);
  } else {
    Log().info("[VadSegmenter] segment: start={} end={} samples={} context_tag='{}'", Time::FormatUtc(start),
               Time::FormatUtc(end), segment.samples.size(), current_tag_);
  }

  BufferHandle buffer = Pool().Acquire();
  if (!buffer) return Log().warn("[VadSegmenter] Buffer pool exhausted. Dropping segment.");
  *buffer = {.samples_ = std::move(segment.samples), .channels_ = 1, .sample_rate_ = sample_rate_};
  AudioFrame frame = AudioFrame::Of(std::move(buffer), Generation());
  frame.tag_ = current_tag_;
  frame.start_time_ = start;
  Emit(std::move(frame));
}

void VadSegmenter::EmitStartTurn(SystemTime time) {
  if (!std::exchange(in_turn_, true)) EmitEvent(EventType::Start, time);
  if (!control_target_) return;
  control_target_->On(
      {.generation_ = Generation(), .tag_ = current_tag_, .kind_ = ControlFrame::Kind::StartTurn});
}

void VadSegmenter::EmitEndTurn(SystemTime time, bool with_event) {
  in_turn_ = false;
  if (with_event) EmitEvent(EventType::End, time);
  if (!control_target_) return;
  control_target_->On(
      {.generation_ = Generation(), .tag_ = current_tag_, .kind_ = ControlFrame::Kind::EndTurn});
  ++end_turns_sent_;
}

void VadSegmenter::EmitEvent(EventType type, SystemTime time) const {
  if (event_callback_) event_callback_({type, std::chrono::steady_clock::now(), time, current_tag_});
}

}  // namespace talvo::pipeline
