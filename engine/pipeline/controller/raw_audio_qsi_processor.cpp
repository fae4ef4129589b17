// One call from the constructor to the destructor.
#include "pipeline/controller/raw_audio_qsi_processor.h"

#include <algorithm>
#include <exception>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>

#include "catalogue/model_discovery.h"
#include "common/files.h"
#include "common/log.h"
#include "common/uuid.h"

namespace talvo {
namespace {

// Turns a host's audio frames into transcripts by running one call on a controller of its own. The
// constructor loads the models, checks the sample rate and opens the call; ProcessFrame then
// pushes sound and counts usage, while transcripts come back through OnQsiTranscript to the host's
// callback. EndCall closes the call, waits for the last transcripts and then abandons the
// controller, and the destructor does this before it unloads the models. A mutex and the closing
// flag keep frames out once the end has begun.
std::string OrHere(const std::string& directory) {
  return directory.empty() ? "." : directory;
}

std::optional<std::string> PathOf(ModelType type, const ModelDiscovery& catalogue) {
  const std::optional<ModelParams> model = catalogue.GetSelectedModel(type, DeviceType::Microphone);
  return model ? std::optional(fs::path_to_string(model->path)) : std::nullopt;
}

}  // namespace

// With redaction, an event with text "[NAME]" and unredacted text "john" gives text "john" and
// redacted text "[NAME]". When the unredacted text is empty, `text` itself holds the plain words
// and is used.
TextFrame ToTextFrame(const QSITranscriptEvent& event, bool with_redaction) {
  const TranscriptSegment segment{.start = event.start_time,
                                  .end = event.end_time,
                                  .probability = 1.0,
                                  .text = event.unredacted_text.empty() ? event.text : event.unredacted_text,
                                  .redacted_text = with_redaction ? event.text : ""};
  return {.type_ = TranscriptType::TRANSCRIPTION,
          .transcript_data_ = {.complete = {segment}, .utterance_idx = event.utterance_idx}};
}

RawAudioQsiProcessor::RawAudioQsiProcessor(const InitParamsBase& params, const ASRAttributes& asr,
                                           const AudioAttributes& audio, std::shared_ptr<StreamUsage> usage)
    : callback_(asr.callback_),
      redaction_(asr.redaction),
      channels_(std::max<std::uint32_t>(audio.channels, 1)),
      sample_rate_(audio.sampling_rate),
      usage_(std::move(usage)),
      controller_(std::bind_front(&RawAudioQsiProcessor::OnQsiTranscript, this), nullptr, nullptr, nullptr) {
  if (!callback_) {
    Log().error("RawAudioQsiProcessor: transcript sink is null");
    throw std::runtime_error("ASR path requires a transcript sink");
  }
  LoadModels(params);
  // Can only be asked once the models are loaded. An exception here skips this class's destructor,
  // so the members clean up after themselves.
  if (!controller_.TakesSampleRate(DeviceType::Microphone, sample_rate_))
    throw std::runtime_error(fmt::format("Sound at {} Hz can't be converted for the models", sample_rate_));
  // Must be set before the next line opens the call, because OnQsiTranscript reads it without a
  // lock.
  pii_enabled_ = controller_.HasPiiContext();
  controller_.SetQSIContext(usage_ ? usage_->stream_id : uuid_v4());
}

void RawAudioQsiProcessor::LoadModels(const InitParamsBase& params) {
  const std::string models_dir = OrHere(params.models_dir);
  ModelDiscovery catalogue(models_dir);
  catalogue.FetchModels(/*include_dynamic=*/false);
  controller_.Initialize(QsiRuntimeConfig(OrHere(params.storage_dir), std::nullopt)
                             .WithModelPaths(PathOf(ModelType::STT, catalogue),
                                             PathOf(ModelType::PII, catalogue), std::nullopt));
  // Initialize() can also return without an exception and without models, for which the host is to
  // get an error as well.
  if (controller_.IsInitialized()) return;
  Log().error(
      "RawAudioQsiProcessor: QSI failed to initialize under '{}' (missing/invalid models; see QSIController "
      "logs)",
      models_dir);
  throw std::runtime_error("QSI failed to initialize");
}

RawAudioQsiProcessor::~RawAudioQsiProcessor() {
  EndCall();
  controller_.Deinitialize();
}

void RawAudioQsiProcessor::EndCall() {
  {
    const std::lock_guard lock(mutex_);  // for no longer, since the last callbacks may bring frames
    // The first caller alone goes on; a second returns at once, even while the first still waits.
    // Taking the lock also lets a frame that is being pushed finish before the call is closed.
    if (std::exchange(closing_, true)) return;
  }
  if (usage_) usage_->ended = true;
  try {
    controller_.SetQSIContext("");
    // An abandoned call is expected not to drain, so it brings no warning.
    if (!controller_.WaitForDrain(QsiTiming().drain) && !abandoned_)
      Log().warn("RawAudioQsiProcessor: WaitForDrain timed out");
  } catch (const std::exception& error) {
    // Nothing may escape from here, since the destructor calls this method too.
    Log().error("RawAudioQsiProcessor: The last transcripts are lost: {}", error.what());
  }
  controller_.Abandon();  // nothing is worth a second wait
}

AudioFrame RawAudioQsiProcessor::ProcessFrame(const AudioFrame& frame) {
  if (!frame.samples || frame.frame_count == 0) return {};
  // Held during the push, so that no sound can follow the end of the call.
  const std::lock_guard lock(mutex_);
  if (closing_) return {};
  controller_.PushAudio(DeviceType::Microphone, frame.samples, frame.frame_count, sample_rate_, channels_);
  if (usage_) {
    const auto frames = static_cast<std::uint32_t>(frame.frame_count);
    // Counted in frames at the host's rate, whatever the number of channels: 3200 frames at 16000
    // Hz are 200 ms.
    usage_->Add(ModelType::STT, frames, sample_rate_);
    if (pii_enabled_) usage_->Add(ModelType::PII, frames, sample_rate_);
  }
  return {};
}

void RawAudioQsiProcessor::Abandon() {
  // Set first, so that an EndCall() woken by the next line already sees it. The mutex is not
  // taken, as another thread may hold it for a push.
  abandoned_ = true;
  controller_.Abandon();
}

void RawAudioQsiProcessor::OnQsiTranscript(const QSITranscriptEvent& event) const {
  callback_(ToTextFrame(event, redaction_ && pii_enabled_));
}

}  // namespace talvo
