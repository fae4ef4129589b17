// What a host hands to an audio processor, and what it gets back: sound, transcripts, and the attributes that
// choose what the processor does.
//
//   talvo::ProcessorAttributes attributes;
//   attributes.audio_attributes.sampling_rate = 48000;
//   attributes.audio_attributes.model_name = "nc";
//   attributes.audio_attributes.audio_pipeline_state_notify = [](talvo::PipelineState&& state) { ... };
//
// Callbacks run on threads of the processor. They must return soon; they may move what they are given.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "talvo/enums.h"

namespace talvo {

// ---- Sound -----------------------------------------------------------------------------------------------

// Samples that belong to somebody else: to the host on the way in, until the call returns; to the processor
// on the way out, until the next call.
struct AudioFrame {
  const float* samples = nullptr;  // between -1 and 1, the channels interleaved
  std::size_t frame_count = 0;     // samples per channel; 0 in a returned frame: nothing is ready yet
};

// ---- Transcripts -----------------------------------------------------------------------------------------

struct TranscriptSegment {
  std::string start;  // times as whoever made the transcript writes them
  std::string end;
  double probability = 0;     // how sure the text is, from 0 to 1
  std::string text;           // as it was said
  std::string redacted_text;  // without personal data; empty unless redaction was asked for
};

struct TranscriptData {
  std::vector<TranscriptSegment> complete;  // won't change any more
  std::vector<TranscriptSegment> partial;   // a later frame may replace them; translations only
  std::int32_t utterance_idx = 0;           // counts from 0 and joins the frames of one utterance
  std::string language_code_;               // such as en-US
};

struct TextFrame {
  TranscriptType type_ = TranscriptType::TRANSLATION;
  TranscriptData transcript_data_;
};

// ---- What a processor does -------------------------------------------------------------------------------

struct CloudInferencingParams {
  bool use_pcm16 = false;  // send uncompressed 16-bit samples
};

struct AudioAttributes {
  std::uint32_t sampling_rate = 0;  // Hz, of all frames in and out, from 8000 to 192000; always to be set
  std::uint16_t channels = 1;       // 1 or 2, likewise; two are mixed, and come back alike
  std::string model_name;           // such as "nc", as the vendor tells; empty for language translation
  bool cloud_inferencing = true;    // on the vendor's servers; false: on this machine, with local model files
  CloudInferencingParams cloud_inferencing_params;
  // Tells when the servers are connected or lost. Frames pass unchanged until the state is RUNNING. That no
  // connection can be made is told before CreateAudioProcessor() returns, on the thread that called it.
  std::function<void(PipelineState&&)> audio_pipeline_state_notify;
};

// Has the processor transcribe the sound in place of converting it: it returns empty frames, and calls back
// once for each turn of speech, in order. That happens on this machine whatever `cloud_inferencing` says,
// with the newest STT and PII files in `models_dir`; both must be there. `model_name` chooses no file, but
// must name an entitled model, such as "stt".
//
// Personal data is recognised by the words around it. A turn is therefore held until a later one has come and
// the call has ten words, or until no speech has begun for 8 s. Destroy the processor to get the last turns.
struct ASRAttributes {
  bool redaction = false;  // also give the text without personal data; "[REDACTED]" where that fails
  std::function<void(TextFrame&&)> callback_;  // always to be set
};

// How translated speech is laid over the speaker's own voice.
struct CrossfadeMixerConfig {
  std::int32_t fade_in_ms = 0;
  std::int32_t fade_out_ms = 0;
  std::int32_t debounce_ms = 0;  // how long the translation must pause before it fades out
  float activity_threshold = 0;  // the root mean square from which the translation counts as speech
  float lo_gain = 0;             // of the speaker's own voice at all times
  float ducking_level = 0;       // of the speaker's own voice, on top, while the translation speaks

  bool operator==(const CrossfadeMixerConfig&) const = default;
};

struct LanguageTranslationConfig {
  std::string language_in;      // such as en-US
  std::string language_out;     // such as es-ES
  std::string conversation_id;  // the same for both sides of a call, so that they share their context
  // For the SDK's own devices. An audio processor always gives the translation alone.
  std::optional<CrossfadeMixerConfig> crossfade_config;
  std::function<void(TextFrame&&)> callback;

  // The callback doesn't count.
  bool operator==(const LanguageTranslationConfig& other) const {
    return language_in == other.language_in && language_out == other.language_out &&
           conversation_id == other.conversation_id && crossfade_config == other.crossfade_config;
  }
};

struct ProcessorAttributes {
  AudioAttributes audio_attributes;
  std::optional<ASRAttributes> asr_attributes;
  std::optional<LanguageTranslationConfig> lt_config;  // not together with a model name or ASR attributes
};

// ---- The processor ---------------------------------------------------------------------------------------

// Converts or transcribes one stream of sound. It may be destroyed anywhere, also inside its own callback: no
// callback begins after that.
//
// A processor that transcribes delivers its open turns before its destructor returns, which takes 5 s at most
// and may call back on the destroying thread: hold no lock that the callback needs. These turns are lost when
// it is destroyed inside any callback, and when the SDK ends first.
class IAudioProcessor {
 public:
  virtual ~IAudioProcessor() = default;

  // Takes the next piece of the stream, a tenth of a second at most, at the pace at which it is spoken, and
  // returns what is ready: nothing at first, then at most rates a short frame, then on average as much as
  // went in, or less where it makes up for a stall in a pause. The returned samples are valid until the next
  // call on this processor. After the last input push silence until as many samples have come out as went in,
  // for a second at most.
  //
  // So the voice comes back late: by 40 to 66 ms with the packaged noise suppressor, and least at 16 kHz.
  virtual AudioFrame ProcessFrame(const AudioFrame& frame) = 0;
};

}  // namespace talvo
