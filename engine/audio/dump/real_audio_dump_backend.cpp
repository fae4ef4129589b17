// Starts, blocks and stops reach the dump thread in the order in which they were posted, so a recording holds
// exactly the blocks between its start and its stop.
#include "audio/dump/real_audio_dump_backend.h"

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

#include "common/files.h"
#include "common/log.h"
#include "common/time.h"

namespace talvo {
namespace {

constexpr std::size_t kPooledBuffers = 10;
constexpr std::size_t kPooledSamples = 3840;  // 40 ms of stereo at 48 kHz

}  // namespace

void RealAudioDumpBackend::Initialize(const std::string& directory) {
  Log().info("RealAudioDumpBackend::Initialize");
  directory_ = directory;
  pool_ = pipeline::AudioBufferPool::Create(kPooledBuffers, kPooledSamples);
  thread_.emplace("AudioDumpTd", [this] { dispatcher_.Run(); });
}

void RealAudioDumpBackend::ProcessAudio(std::string_view stage, std::span<const float> samples,
                                        int sample_rate, int channels, bool incoming) {
  if (samples.empty() || !started_) return;
  const pipeline::BufferHandle pooled = pool_->Acquire();
  std::vector<float> own;  // while the dump thread has all of the pool's
  (pooled ? pooled->samples_ : own).assign(samples.begin(), samples.end());
  dispatcher_.Post(
      [this, params = AudioDumpParams{std::string(stage), sample_rate, channels, incoming}, pooled,
       own = std::move(own)] { GetDumper(params).WriteSamples(pooled ? pooled->samples_ : own); });
}

void RealAudioDumpBackend::StartAll() {
  Log().info("RealAudioDumpBackend::StartAll");
  const std::lock_guard lock(start_mutex_);
  dispatcher_.Post([this, tag = NextTag()] { StartDumpers(tag); });
  started_ = true;
}

// Never that of an earlier recording, whose files would be overwritten; it may have been another SDK's.
std::string RealAudioDumpBackend::NextTag() {
  last_tag_ = std::max(Time::now_seconds(), last_tag_ + 1);
  while (fs::file_exists(fs::join(directory_, std::to_string(last_tag_)))) ++last_tag_;
  return std::to_string(last_tag_);
}

void RealAudioDumpBackend::StopAll() {
  Log().info("RealAudioDumpBackend::StopAll");
  const std::lock_guard lock(start_mutex_);
  started_ = false;
  if (thread_) dispatcher_.DispatchWait([this] { StopDumpers(); });
}

void RealAudioDumpBackend::Shutdown() {
  try {
    StopAll();
  } catch (const std::bad_alloc&) {  // the dumpers still write what has reached them, as they end
  }
  dispatcher_.Stop();
  thread_.reset();
  dumpers_.clear();
}

// ---- The dump thread -------------------------------------------------------------------------------------

void RealAudioDumpBackend::StartDumpers(const std::string& tag) {
  tag_ = tag;
  for (auto& [stage, dumper] : dumpers_) dumper.Start(tag);
}

void RealAudioDumpBackend::StopDumpers() {
  tag_.clear();
  for (auto& [stage, dumper] : dumpers_) dumper.Stop();
}

AudioDumper& RealAudioDumpBackend::GetDumper(const AudioDumpParams& params) {
  const auto [entry, is_new] = dumpers_.try_emplace(params.stage, params, directory_);
  if (is_new && !tag_.empty()) entry->second.Start(tag_);
  return entry->second;
}

}  // namespace talvo
