// A controller's models and pipelines come and go. Calls are in call_context.cpp, and what comes out of the
// pipelines in reports.cpp.
#include "pipeline/controller/qsi_controller.h"

#include <exception>
#include <utility>

#include "common/files.h"
#include "common/log.h"
#include "pipeline/controller/eoc_end_orchestrator.h"
#include "pipeline/controller/pipeline_handle.h"
#include "pipeline/controller/shared_models.h"
#include "samples/resampler.h"

namespace talvo {

using pipeline::VadSegmenter;

// The handles are made once and stay as long as the controller; only the pipelines inside them
// come and go. That lets PushAudio() reach a handle without the control lock. Their order must
// match the values of DeviceType, which serve as indexes.
QSIController::QSIController(TranscriptCallback on_transcript, VadCallback on_vad, DrainCallback on_drain,
                             EocCallback on_eoc, const QsiTiming& timing)
    : on_transcript_(std::move(on_transcript)),
      on_vad_(std::move(on_vad)),
      on_drain_(std::move(on_drain)),
      on_eoc_(std::move(on_eoc)),
      timing_(timing),
      pipelines_{std::make_unique<PipelineHandle>(DeviceType::Microphone),
                 std::make_unique<PipelineHandle>(DeviceType::Speaker)} {}

QSIController::~QSIController() {
  Log().debug("QSIController::~QSIController entry");
  Deinitialize();
  // Deinitialize() returns early when nothing is initialized, and then leaves a drain thread
  // alone. It has to end here, while the members that it uses still exist.
  drain_thread_.reset();
  Log().debug("QSIController::~QSIController done");
}

// A negative value becomes a huge index in the cast, so one comparison turns away everything
// outside the array.
PipelineHandle* QSIController::HandleOf(DeviceType device) const {
  const auto index = static_cast<std::size_t>(device);
  return index < pipelines_.size() ? pipelines_[index].get() : nullptr;
}

// ---- The beginning ---------------------------------------------------------------------------------------

void QSIController::Initialize(const QsiRuntimeConfig& config) {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  Log().debug("QSIController::Initialize entry logs_dir:'{}' initialized_:{}", config.logs_dir,
              IsInitialized());
  if (!IsWorthInitializing(config)) return;
  if (initialized_) {
    Log().info(
        "QSIController::Initialize: config changed, reinitializing (stt='{}' pii='{}' vad_capture='{}' "
        "vad_render='{}')",
        config.stt_model_path, config.pii_model_path, config.vad_capture, config.vad_render);
    // Not Deinitialize(), which would lock lifecycle_mutex_ a second time.
    TearDown();
  }
  // From here on the returned copy is used, since its logs directory has been completed.
  const QsiRuntimeConfig active = Activate(config);
  Log().info("QSIController::Initialize stt:'{}' pii:'{}' stt_key:'{}' pnc_key:'{}' itn_key:'{}'",
             active.stt_model_path, active.pii_model_path, active.stt_key, active.pnc_key, active.itn_key);
  LoadAndStart(active);
  if (initialized_) Log().info("QSIController::Initialize completed logs_dir:'{}'", active.logs_dir);
}

bool QSIController::IsWorthInitializing(const QsiRuntimeConfig& config) const {
  if (config.stt_model_path.empty() || config.pii_model_path.empty()) {
    Log().error("QSIController::Initialize: STT and PII model paths are required (got stt='{}' pii='{}')",
                config.stt_model_path, config.pii_model_path);
    return false;
  }
  // After a failed load initialized_ is still false, so the same config is tried again although it
  // is already the active one.
  if (initialized_ && ActiveConfig().Equals(config)) {
    Log().debug("QSIController::Initialize: config unchanged, skipping (stt='{}' pii='{}')",
                config.stt_model_path, config.pii_model_path);
    return false;
  }
  return true;
}

// Makes it the active configuration, and returns it as such.
QsiRuntimeConfig QSIController::Activate(QsiRuntimeConfig config) {
  // An empty path becomes ".", the current directory. With nothing before it, a separator would
  // name the root.
  if (config.logs_dir.empty()) config.logs_dir += '.';
  fs::append_separator(config.logs_dir);
  nn::SetLogsDir(config.logs_dir);
  const std::lock_guard lock(context_mutex_);
  return config_ = std::move(config);
}

// Works in two phases: the files are loaded without the control lock, so that calls can begin and
// end meanwhile, and then the pipelines are built and started under it. When abandoned after the
// shared models have loaded, it returns with nothing built.
void QSIController::LoadAndStart(const QsiRuntimeConfig& config) {
  const SharedModels models(config, abandon_.get_token());
  if (IsAbandoned()) return;
  std::array vad_models{VadSegmenter::LoadVadModel(config.stt_model_path, config.vad_capture),
                        VadSegmenter::LoadVadModel(config.stt_model_path, config.vad_render)};

  const std::lock_guard lock(control_mutex_);
  try {
    CreateContexts(config, models);
    for (const DeviceType device : {DeviceType::Microphone, DeviceType::Speaker}) {
      if (!models.Stt()) {
        Log().error("QSIController::BuildPipeline STT model not loaded");
        continue;
      }
      // Each direction gets a VAD model of its own, while both share the STT model and the two
      // contexts. Thus a turn of one direction may meet those of the other in the PII context.
      HandleOf(device)->Build({.vad_model = std::move(vad_models[static_cast<std::size_t>(device)]),
                               .stt_model = models.Stt(),
                               .stt_rate = models.SttRate(),
                               .pii_context = pii_context_,
                               .eoc_context = eoc_context_,
                               .on_transcript = std::bind_front(&QSIController::OnTranscript, this, device),
                               .on_vad_event =
                                   [this, device](const VadSegmenter::Event& event) {
                                     OnVadEvent(device, event.type == VadSegmenter::EventType::Start,
                                                event.context_tag, event.timestamp);
                                   },
                               .on_eoc_candidate = std::bind_front(&QSIController::OnEocCandidate, this)});
    }
    StartPipelines();
  } catch (...) {  // no memory, or no thread
    // Also undoes what is half done, such as one direction built and the other not. The flag needs
    // no reset, as it is set only after everything has succeeded.
    ReleaseAll();
    throw;
  }
  // Comes last because PushAudio() reads it without the control lock.
  initialized_ = true;
}

// Must run before the pipelines are built, since their nodes receive these contexts. The EOC
// context and its orchestrator exist together or not at all.
void QSIController::CreateContexts(const QsiRuntimeConfig& config, const SharedModels& models) {
  if (models.Pii())
    pii_context_ = std::make_shared<pipeline::PiiContext>(models.Pii(), timing_, abandon_.get_token());
  if (!models.Eoc()) return;
  eoc_context_ = std::make_shared<pipeline::EocCallContext>(models.Eoc());
  eoc_orchestrator_ =
      std::make_unique<EocEndOrchestrator>(std::bind_front(&QSIController::OnEocConfirmed, this),
                                           std::chrono::milliseconds(config.eoc_end_delay_ms));
}

void QSIController::Start() {
  const std::lock_guard lock(control_mutex_);
  StartPipelines();
}

// A call that is running goes on in them.
void QSIController::StartPipelines() {
  Log().debug("QSIController::Start entry");
  const std::string tag = ContextTag();
  for (std::size_t i = 0; i < pipelines_.size(); ++i) {
    PipelineHandle& handle = *pipelines_[i];
    if (!handle.IsBuilt()) {
      Log().debug("QSIController::Start pipeline[{}] null, skip", i);
      continue;
    }
    // Newly built nodes don't know of a call that began before them, so they are given its tag
    // before their threads start. A pipeline that is already running keeps the one it has.
    if (!tag.empty() && !handle.IsStarted()) {
      Log().debug("QSIController::BuildPipeline setting context tag: {}", tag);
      handle.SetContextTag(tag);
    }
    handle.Start(abandon_.get_token());
    Log().debug("QSIController::Start pipeline[{}] started", i);
  }
  Log().debug("QSIController::Start done");
}

// ---- At work ---------------------------------------------------------------------------------------------

bool QSIController::IsInitialized() const {
  return initialized_;
}

// Returns a copy, because Activate() may replace the config as soon as the lock is released.
QsiRuntimeConfig QSIController::ActiveConfig() const {
  const std::lock_guard lock(context_mutex_);
  return config_;
}

bool QSIController::HasPiiContext() const {
  const std::lock_guard lock(control_mutex_);
  return pii_context_ != nullptr;
}

bool QSIController::TakesSampleRate(DeviceType device, std::uint32_t sample_rate) const {
  const std::lock_guard lock(control_mutex_);
  const PipelineHandle* const handle = HandleOf(device);
  // The rate is checked for zero before it divides. The ratio is output to input, so 48000 Hz for
  // a 16000 Hz model gives about 0.33; libsamplerate accepts 1/256 to 256. The cast keeps the
  // division from being one of integers.
  return handle && handle->IsBuilt() && sample_rate != 0 &&
         src_is_valid_ratio(static_cast<double>(handle->VadRate()) / sample_rate);
}

void QSIController::PushAudio(DeviceType device, const float* samples, std::size_t frames,
                              std::uint32_t sample_rate, std::uint32_t channels) {
  // Reads only atomics, so the audio thread doesn't wait for a control operation that may take
  // seconds. The look at stt_enabled_ is merely a shortcut: the handle gets a reference and reads
  // it again under its own lock, which decides.
  if (!initialized_ || !stt_enabled_ || !samples || frames == 0) return;
  if (PipelineHandle* const handle = HandleOf(device))
    handle->PushAudio({samples, frames * channels}, sample_rate, channels, stt_enabled_);
}

// The public operations take the control lock and leave the work to a method that expects it to be
// held. StopPipelines() can therefore flush without locking twice.
void QSIController::Flush() {
  const std::lock_guard lock(control_mutex_);
  FlushPipelines();
}

void QSIController::FlushPipelines() {
  Log().debug("QSIController::Flush entry");
  std::chrono::milliseconds lost{};
  for (std::size_t i = 0; i < pipelines_.size(); ++i) {
    lost += pipelines_[i]->Flush();
    Log().debug("QSIController::Flush pipeline[{}] flushed", i);
  }
  // The sum of both directions: 120 ms and 80 ms are reported as 200. After Abandon() a loss is
  // expected and not worth a warning.
  if (lost.count() > 0 && !IsAbandoned()) {
    Log().warn(
        "QSIController::Flush {} ms of sound are lost: they came faster than they could be transcribed",
        lost.count());
  }
  Log().debug("QSIController::Flush done");
}

// ---- The end ---------------------------------------------------------------------------------------------

void QSIController::Abandon() {
  // Takes no lock, so it gets through while another thread holds the control lock and waits for
  // transcripts.
  abandon_.request_stop();
}

void QSIController::Stop() {
  const std::lock_guard lock(control_mutex_);
  StopPipelines();
}

// Never throws, since a destructor calls it.
void QSIController::StopPipelines() {
  Log().debug("QSIController::Stop entry");
  // Ended first, while the pipelines still run and can deliver the transcripts that it may be
  // waiting for.
  drain_thread_.reset();
  try {
    if (PipelinesRun()) {
      // The flush closes open turns; without it their text would not come, however long the wait.
      FlushPipelines();  // of pipelines that are flushed already, this takes no time
      // With call "call-1" running, its transcripts are awaited. Between calls the tag is empty,
      // and those of the call that ended last are awaited instead.
      const std::string running_call = ContextTag();
      AwaitLastTranscripts(running_call.empty() ? draining_call_id_ : running_call, timing_.drain);
    }
  } catch (const std::exception& error) {
    Log().error("QSIController::Stop: The last transcripts are lost: {}", error.what());
  }
  // Outside the try block, so the threads are stopped even when the flush or the wait has failed.
  for (std::size_t i = 0; i < pipelines_.size(); ++i) {
    pipelines_[i]->Stop();
    Log().debug("QSIController::Stop pipeline[{}] stopped", i);
  }
  Log().debug("QSIController::Stop done");
}

// When only one has started, as after a failure to make a thread, StopPipelines() doesn't flush or
// wait.
bool QSIController::PipelinesRun() const {
  return pipelines_[0]->IsStarted() && pipelines_[1]->IsStarted();
}

void QSIController::Deinitialize() {
  const std::lock_guard lifecycle(lifecycle_mutex_);
  TearDown();
}

// The caller holds lifecycle_mutex_, so no Initialize() can load models in the meantime.
void QSIController::TearDown() {
  Log().debug("QSIController::Deinitialize entry initialized_:{}", IsInitialized());
  const std::lock_guard lock(control_mutex_);
  // Cleared before anything stops, so that PushAudio() turns new sound away at once. If it was
  // already false there is nothing to release, which makes a second call harmless.
  if (!initialized_.exchange(false)) return;
  StopPipelines();
  ReleaseAll();
  Log().info("QSIController::Deinitialize done");
}

// Whatever may still call into a pipeline ends before any pipeline goes: a turn of one direction can leave on
// a thread of the other, or on the PII context's timer.
void QSIController::ReleaseAll() {
  // StopPipelines() has usually done this already, but LoadAndStart() comes here directly after a
  // failure. Both directions stop before either is released.
  for (const auto& handle : pipelines_) handle->Stop();
  if (pii_context_) {
    pii_context_->StopTimer();
    pii_context_->Clear("");
  }
  for (std::size_t i = 0; i < pipelines_.size(); ++i) {
    pipelines_[i]->Release();
    Log().debug("QSIController::Deinitialize pipeline[{}] released", i);
  }
  pii_context_.reset();
  // Goes after the pipelines, whose EOC nodes report candidates. Its destructor ends the timer
  // thread, and an end that is still pending is not reported.
  eoc_orchestrator_.reset();
  eoc_context_.reset();
  Log().debug("QSIController::Deinitialize shared models unloaded");
}

}  // namespace talvo
