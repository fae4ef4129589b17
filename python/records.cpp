// The SDK's records in Python. An object holds the record itself, so that what Python builds goes to the SDK
// as it is. A record inside a record is changed in place; one from a list, or that can be None, is read as a
// copy.
#include <nanobind/nanobind.h>
#include <nanobind/stl/optional.h>
#include <nanobind/stl/string.h>
#include <nanobind/stl/vector.h>

#include <cstdlib>
#include <filesystem>
#include <new>
#include <optional>
#include <string>
#include <utility>

#include "callback.h"
#include "definitions.h"
#include "talvo/init_params.h"
#include "talvo/processor.h"

namespace nb = nanobind;
using namespace nb::literals;

namespace talvo::python {
namespace {

using Callable = std::optional<nb::callable>;

// ---- Settings from the environment -----------------------------------------------------------------------

// Empty when it isn't set.
std::string FromEnvironment(const char* variable) {
  // The text belongs to the environment and may change with it, so the caller gets a string of its
  // own. A variable that is set to nothing looks the same as one that isn't set.
  const char* const value = std::getenv(variable);
  return value ? value : "";
}

// Chooses the environment by name, whatever the case of its letters: "Staging" becomes "staging"
// and is compared with the name that GetEnumName gives for each candidate.
EnvironmentType Environment() {
  std::string name = FromEnvironment("TALVO_ENVIRONMENT");
  // Only A to Z are changed, independent of the locale; other characters stay and simply match no
  // name.
  for (char& c : name) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  for (const auto environment : {EnvironmentType::dev, EnvironmentType::staging, EnvironmentType::uat}) {
    if (name == GetEnumName(environment)) return environment;
  }
  // An unset variable ends here, and so does a misspelt one, without any error.
  return EnvironmentType::prod;
}

// Reads the environment each time, so a program must set its variables before it makes its
// InitParams; later changes don't reach a record that exists.
InitParams MakeInitParams(std::string storage_dir) {
  InitParams params;
  params.env = Environment();
  params.storage_dir = std::move(storage_dir);
  params.models_dir = FromEnvironment("TALVO_MODELS_DIR");
  // The working directory is asked for only when the variable is empty. The result is a full path,
  // so a later change of directory doesn't affect it, while storage_dir stays as the caller wrote
  // it.
  if (params.models_dir.empty()) params.models_dir = std::filesystem::current_path() / "models";
  return params;
}

// ---- Records with callbacks ------------------------------------------------------------------------------

// Only the function object is kept, so there is nothing to read.
template <typename Record>
nb::object ReadCallback(const Record&) {
  // Reading gives None even after a callable was set, so None here doesn't tell that there is no
  // callback.
  return nb::none();
}

// Serves the constructor and the property. Assigning replaces the function before, whose callable
// is let go once no copy of the record holds it any more. None is not a callable, so the property
// can replace a callback but not remove it.
void SetStateCallback(AudioAttributes& attributes, nb::callable callable) {
  attributes.audio_pipeline_state_notify = wrap_gil<PipelineState&&>(std::move(callable));
}

void SetTextCallback(LanguageTranslationConfig& config, nb::callable callable) {
  // The frame is handed on as an rvalue, so nanobind moves it into a new Python object, which the
  // callable may keep after it returns.
  config.callback = wrap_gil<TextFrame&&>(std::move(callable));
}

// Called as __init__ on memory that nanobind has set aside but not filled. The record therefore
// has to be built in place with placement new; an assignment would need an object that is already
// there.
void InitAudioAttributes(AudioAttributes* self, std::uint32_t sampling_rate, std::uint16_t channels,
                         std::string model_name, const CloudInferencingParams& cloud_inferencing_params,
                         Callable audio_pipeline_state_notify) {
  new (self) AudioAttributes{.sampling_rate = sampling_rate,
                             .channels = channels,
                             .model_name = std::move(model_name),
                             .cloud_inferencing = FromEnvironment("TALVO_LOCAL_INFERENCING") != "1",
                             .cloud_inferencing_params = cloud_inferencing_params};
  // The setter assigns to a member, so it can only come after the record is built. Without a
  // callable the function stays empty, which whoever calls it has to check.
  if (audio_pipeline_state_notify) SetStateCallback(*self, std::move(*audio_pipeline_state_notify));
}

// Builds the record in place like InitAudioAttributes, and sets the callback afterwards for the
// same reason.
void InitLanguageTranslationConfig(LanguageTranslationConfig* self, std::string language_in,
                                   std::string language_out, std::string conversation_id, Callable callback) {
  new (self) LanguageTranslationConfig{.language_in = std::move(language_in),
                                       .language_out = std::move(language_out),
                                       .conversation_id = std::move(conversation_id)};
  if (callback) SetTextCallback(*self, std::move(*callback));
}

// Both records are copied into the new one. Changing the AudioAttributes object that was passed in
// has no effect afterwards; attributes.audio_attributes is the one to change. None for lt_config
// becomes an empty optional.
void InitProcessorAttributes(ProcessorAttributes* self, const AudioAttributes& audio_attributes,
                             std::optional<LanguageTranslationConfig> lt_config) {
  new (self) ProcessorAttributes{.audio_attributes = audio_attributes, .lt_config = std::move(lt_config)};
}

// ---- Definitions -----------------------------------------------------------------------------------------

void DefineAudioAttributes(nb::module_& module) {
  // Has to come before AudioAttributes, whose constructor has a default argument of this type.
  // nanobind turns that default into a Python object at the definition, which fails for a type
  // that it doesn't know yet.
  nb::class_<CloudInferencingParams>(
      module, "CloudInferencingParams",
      "Parameters that apply only to cloud / remote inference sessions. Ignored for local inference.")
      .def(nb::init<>())
      .def_rw("use_pcm16", &CloudInferencingParams::use_pcm16,
              "Negotiate L16 (raw 16-bit linear PCM) at the call's sample rate instead of the rate-default "
              "codec. Preserves fidelity and avoids server-side transcoding at the cost of bandwidth. "
              "Default: False.");

  // All calls share the one default CloudInferencingParams object, but the constructor copies it,
  // so changing one record's parameters doesn't change the next one's. Reading the property gives
  // a reference into the record, so attributes.cloud_inferencing_params.use_pcm16 = True changes
  // the record itself. The sig text is what the signature shows for the default.
  nb::class_<AudioAttributes>(
      module, "AudioAttributes",
      "Audio-processing configuration for create_audio_processor (buffer / stream path). Selects the model "
      "to run (via model_name) and the session PCM format, and supplies the pipeline-state callback. The "
      "requested model must be entitled to the activated user.")
      .def("__init__", &InitAudioAttributes, "sampling_rate"_a = 16000, "channels"_a = 1, "model_name"_a = "",
           "cloud_inferencing_params"_a.sig("CloudInferencingParams()") = CloudInferencingParams(),
           "audio_pipeline_state_notify"_a = nb::none())
      .def_rw("sampling_rate", &AudioAttributes::sampling_rate,
              "Session sample rate in Hz. The host must push, and receives back, all AudioFrame PCM at this "
              "rate for the lifetime of the processor.")
      .def_rw("channels", &AudioAttributes::channels,
              "Session channel count (1 = mono, 2 = stereo). Applies to both the pushed and the returned "
              "AudioFrame PCM.")
      .def_rw("model_name", &AudioAttributes::model_name,
              "Model key selecting the model to run; validated against the user's entitlements. For Language "
              "Translation leave this empty and set ProcessorAttributes.lt_config instead.")
      .def_rw("cloud_inferencing_params", &AudioAttributes::cloud_inferencing_params,
              "Cloud / remote inference tuning parameters. Only meaningful when the session runs on cloud "
              "inference; ignored for local inference.")
      .def_prop_rw("audio_pipeline_state_notify", &ReadCallback<AudioAttributes>, &SetStateCallback,
                   "Invoked with the current PipelineState as the processor's remote pipeline connects / "
                   "disconnects. Frames pushed before RUNNING is reported pass through unprocessed. Never "
                   "invoked with local inference: start pumping frames at once.");
}

void DefineTranscripts(nb::module_& module) {
  // All fields can be written, and the constructor takes no arguments, so a program can also build
  // segments itself, for instance to try out its callback.
  nb::class_<TranscriptSegment>(module, "TranscriptSegment",
                                "A single transcript segment: a span of recognised (or translated) text with "
                                "its timing and confidence.")
      .def(nb::init<>())
      .def_rw("start", &TranscriptSegment::start, "Segment start time.")
      .def_rw("end", &TranscriptSegment::end, "Segment end time.")
      .def_rw("probability", &TranscriptSegment::probability,
              "Confidence of the segment, in the range [0.0, 1.0].")
      .def_rw("text", &TranscriptSegment::text, "Segment text. Always populated (unredacted).")
      .def_rw("redacted_text", &TranscriptSegment::redacted_text,
              "PII-redacted variant of text. Always empty in Python, which has no ASR.");

  // Each reading of complete or partial makes a new Python list with copies of the segments.
  // Appending to that list or changing a segment in it leaves the record as it was; a whole list
  // has to be assigned. References into the vector would be left without a target when it is
  // replaced or grows.
  nb::class_<TranscriptData>(module, "TranscriptData",
                             "Transcript payload for a single kind (transcription or translation).")
      .def(nb::init<>())
      .def_rw("complete", &TranscriptData::complete, nb::rv_policy::copy,
              "Finalised segments; text will not change.")
      .def_rw("partial", &TranscriptData::partial, nb::rv_policy::copy,
              "Partial (in-progress) segments that may be revised by a later frame. Empty for the QSI/ASR "
              "use case.")
      .def_rw("utterance_idx", &TranscriptData::utterance_idx,
              "Zero-based utterance index, correlated with the server, used to group frames belonging to the "
              "same utterance.")
      .def_rw("language_code_", &TranscriptData::language_code_,
              "Language code of this transcript payload (e.g. 'en-US').");

  // The transcript data is a member of the frame and not of a list, so it is read by reference:
  // frame.transcript_data_.utterance_idx = 2 changes the frame, and the reference keeps the frame
  // alive.
  nb::class_<TextFrame>(
      module, "TextFrame",
      "A transcript message delivered to the transcript callback. Carries the transcript payload for one "
      "update; type_ indicates whether it is a transcription (ASR) or a translation.")
      .def(nb::init<>())
      .def_rw("type_", &TextFrame::type_, "Kind of transcript carried by transcript_data_.")
      .def_rw("transcript_data_", &TextFrame::transcript_data_,
              "Transcript payload for this message. Interpreted as a transcription or a translation "
              "according to type_.");
}

void DefineProcessorAttributes(nb::module_& module) {
  // The two languages have no defaults and must be given. Without a callback the function stays
  // empty, and the record is complete all the same.
  nb::class_<LanguageTranslationConfig>(
      module, "LanguageTranslationConfig",
      "Language Translation configuration parameters. Its presence on ProcessorAttributes selects the LT "
      "pipeline (leave AudioAttributes.model_name empty).")
      .def("__init__", &InitLanguageTranslationConfig, "language_in"_a, "language_out"_a,
           "conversation_id"_a = "", "callback"_a = nb::none())
      .def_rw("language_in", &LanguageTranslationConfig::language_in, "Input language code (e.g. 'en-US').")
      .def_rw("language_out", &LanguageTranslationConfig::language_out,
              "Output language code (e.g. 'es-ES').")
      .def_rw("conversation_id", &LanguageTranslationConfig::conversation_id,
              "Conversation ID to link two different translation sessions, for better LLM context in "
              "two-party translation.")
      .def_prop_rw(
          "callback", &ReadCallback<LanguageTranslationConfig>, &SetTextCallback,
          "Transcript callback for the raw-audio Language Translation path; invoked with a TextFrame when a "
          "translation segment is available. Runs on an internal background thread: keep it lightweight and "
          "do NOT destroy the processor from within it (can deadlock).");

  // The two fields behave differently. A change to attributes.audio_attributes.channels reaches
  // the record, but attributes.lt_config.language_in = 'de-DE' changes only a copy: read the
  // configuration, change it and assign it back. A reference would lose its target as soon as None
  // is assigned and the optional is emptied. That the setter takes None has to be said explicitly.
  nb::class_<ProcessorAttributes>(
      module, "ProcessorAttributes",
      "Attributes passed to Sdk.create_audio_processor. Always configures the audio-processing path via "
      "audio_attributes; lt_config takes the place of a model name.")
      .def("__init__", &InitProcessorAttributes, "audio_attributes"_a, "lt_config"_a = nb::none())
      .def_rw("audio_attributes", &ProcessorAttributes::audio_attributes,
              "Audio-processing configuration (model, output format, sink).")
      .def_rw(
          "lt_config", &ProcessorAttributes::lt_config, nb::rv_policy::copy, nb::for_setter(nb::arg().none()),
          "Language Translation config, in place of a model: leave audio_attributes.model_name empty. None "
          "otherwise.");
}

}  // namespace

// The helpers go first because each keeps together the types that refer to one another; the two
// records below refer to none of them.
void DefineRecords(nb::module_& module) {
  DefineAudioAttributes(module);
  DefineTranscripts(module);
  DefineProcessorAttributes(module);

  // Python can make an empty result, but can't change the fields of any.
  nb::class_<SdkResult>(module, "SdkResult", "Result of an SDK operation.")
      .def(nb::init<>())
      .def_ro("success", &SdkResult::success, "Success/failure result of the operation.")
      .def_ro("error_type", &SdkResult::error_type, "Type of failure (SdkErrorType).")
      .def_ro("message", &SdkResult::message, "Error message.");

  // Only the storage directory is visible in Python. The environment and the directory of the
  // models come from environment variables and have no property, so a program sets them there
  // before this constructor runs.
  nb::class_<InitParams>(module, "InitParams", "Initialization parameters for the core SDK.")
      .def(
          "__init__",
          [](InitParams* self, std::string storage_dir) {
            // MakeInitParams may throw, for instance when the working directory no longer exists.
            // Then no record is built, and Python gets the exception from the constructor.
            new (self) InitParams(MakeInitParams(std::move(storage_dir)));
          },
          "storage_dir"_a = "./storage")
      .def_rw("storage_dir", &InitParams::storage_dir,
              "SDK storage directory (SDK data + logs). Logs are written to storage_dir/logs.");
}

}  // namespace talvo::python
