// The inference library as its callers see it: everything that libmirvane exports.
//
// A factory (at the end of this file) returns a model object; the caller owns it, loads one model of a
// unified model file (.hdf5) into it, and calls it. The library starts no threads and locks nothing: one
// model object serves one thread at a time, different objects are independent.
//
//   std::unique_ptr<nn::IVoiceConverter> voice(nn::MirvaneVoiceConverter_Create());
//   if (auto loaded = voice->LoadUnifiedModel("OB-NC1.0.ONNX.hdf5", "snc_model"); !loaded.ok())
//     std::cerr << nn::to_string(loaded.error());
//   voice->ProcessSamples(block);  // converted in place
//
// Operations report failures as a Result. The six that may throw instead say so.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#define MIRVANE_API __attribute__((visibility("default")))

namespace talvo::nn {

// ---- Results ---------------------------------------------------------------------------------------------

// What went wrong, as every operation of the library reports it.
enum class ErrorCode : std::int32_t {
  INVALID_ARGUMENT = 0,
  MODEL_NOT_LOADED = 1,
  INTERNAL_ERROR = 2,
  INVALID_METADATA = 4,
  MODEL_KEY_REQUIRED = 5,
  MODEL_KEY_NOT_FOUND = 6,
  MODEL_LOAD_FAILED = 7,
  OPENVINO_CPU_ONLY = 8,
  ONNX_METADATA_ERROR = 9,
};

// The name of the code, or "UNKNOWN_ERROR".
MIRVANE_API std::string_view to_string(ErrorCode code);

// An error code on its way up; what() is the code's name.
class MIRVANE_API Exception : public std::runtime_error {
 public:
  explicit Exception(ErrorCode code);
  ~Exception() override;
  ErrorCode code() const { return code_; }

 private:
  ErrorCode code_;
};

// A value or the code that tells why there is none. Reading the one that isn't there throws
// std::bad_variant_access.
template <typename T>
class Result {
 public:
  Result(T value) : content_(std::in_place_index<0>, std::move(value)) {}
  Result(ErrorCode code) : content_(std::in_place_index<1>, code) {}

  bool ok() const { return content_.index() == 0; }
  const T& value() const& { return std::get<0>(content_); }
  T& value() & { return std::get<0>(content_); }
  T value() && { return std::get<0>(std::move(content_)); }  // a reference would outlive its result
  ErrorCode error() const { return std::get<1>(content_); }

 private:
  std::variant<T, ErrorCode> content_;
};

template <>
class Result<void> {
 public:
  Result() = default;
  Result(ErrorCode code) : content_(code) {}

  bool ok() const { return content_.index() == 0; }
  ErrorCode error() const { return std::get<1>(content_); }

 private:
  std::variant<std::monostate, ErrorCode> content_;
};

// ---- What models are loaded with -------------------------------------------------------------------------

enum class ExecutionProvider : std::int32_t { CPU = 0, CUDA = 1, DIRECTML = 2, OPENVINO = 3, TENSORRT = 4 };

// Overrides what the model file prefers.
struct LoadModelOptions {
  ExecutionProvider provider = ExecutionProvider::CPU;
  std::int32_t num_threads = 1;
};

// Whose voice: the id of a speaker in the model file (-1 for none), or an embedding, which counts only
// while `valid` is set.
struct SpeakerEmbeddingInfo {
  std::variant<int, std::vector<float>> speaker = -1;
  bool valid = false;
};

class MIRVANE_API IModel {
 public:
  // Loads the model stored under `modelKey`; an empty key takes the file's only model. A failed load leaves
  // no model loaded, not the one before.
  virtual Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey) = 0;
  virtual Result<void> UnloadModel() = 0;
  virtual ~IModel();
};

// ---- Voice conversion ------------------------------------------------------------------------------------

class MIRVANE_API IVoiceConverter : public IModel {
 public:
  using IModel::LoadUnifiedModel;
  virtual Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey,
                                        const SpeakerEmbeddingInfo* speaker,
                                        const LoadModelOptions* options) = 0;
  // Converts one block in place. After an error the block is as it was.
  virtual Result<void> ProcessSamples(std::vector<float>& samples) = 0;
  // The longest block that ProcessSamples accepts; 800 samples until it is set.
  virtual Result<void> SetMaxBufferSize(std::uint16_t size) = 0;
  virtual Result<std::uint32_t> GetInputFrequency() = 0;
  virtual Result<std::uint32_t> GetOutputFrequency() = 0;
  virtual Result<std::uint32_t> GetLookAhead() = 0;
};

// Turns a recording of one speaker into an embedding of the voice.
class MIRVANE_API ISpeakerEmbeddingExtractor : public IModel {
 public:
  using IModel::LoadUnifiedModel;
  virtual Result<void> LoadUnifiedModel(const std::string& path, const std::string& modelKey,
                                        const SpeakerEmbeddingInfo* speaker) = 0;
  // The samples are mono at the model's input rate. `valid` tells whether the recording was good enough.
  virtual Result<SpeakerEmbeddingInfo> ExtractSpeakerEmbeddingInfo(std::vector<float> samples) = 0;
  virtual Result<std::uint32_t> GetInputFrequency() = 0;
};

// ---- Speech to text --------------------------------------------------------------------------------------

enum class DecoderType : std::int32_t { greedy = 0, beam_search = 1 };

class MIRVANE_API ISTT : public IModel {
 public:
  // False when the loaded model has no decoder of that type; the one before stays active.
  virtual bool SetActiveDecoder(DecoderType type);
  // Add number formatting and punctuation to what Transcribe returns. These two and Transcribe may throw.
  virtual void LoadITN(const std::string& path, const std::string& modelKey);
  virtual void LoadPnCModel(const std::string& path, const std::string& modelKey);
  virtual Result<std::string> Transcribe(const std::vector<float>& samples) = 0;
  virtual Result<std::uint32_t> GetInputFrequency() = 0;
};

// ---- Voice activity --------------------------------------------------------------------------------------

// Speech between two pauses. Times count from the start of the stream.
struct SpeechSegment {
  std::uint64_t start_ms = 0;
  std::uint64_t end_ms = 0;  // exclusive
  std::vector<float> samples;
  bool forced = false;  // cut because it reached the longest duration
};

class MIRVANE_API IVadProcessor : public IModel {
 public:
  // Takes chunks of any length and returns the segments that they complete. May throw.
  virtual Result<std::vector<SpeechSegment>> ProcessAudio(const std::vector<float>& samples,
                                                          bool endOfStream) = 0;
  virtual Result<std::uint32_t> GetInputFrequency() = 0;
  virtual Result<std::uint32_t> GetLookAhead() = 0;
  virtual Result<std::uint32_t> GetHopSizeSamples() = 0;
  virtual Result<std::uint32_t> GetBufferSize() = 0;
  // 0 means no limit.
  virtual void SetMaxSegmentDurationMs(std::uint32_t ms);
  // The silence that ends a segment, and a shorter one for segments longer than `afterMs`.
  virtual void SetOffsetHoldMs(std::uint32_t ms);
  virtual void SetOffsetHoldCliffMs(std::uint32_t afterMs, std::uint32_t holdMs);
  // Called inside ProcessAudio as soon as speech begins.
  virtual void SetOnSpeechDetectedCallback(std::function<void()> callback);
  virtual void ResetStates();
};

// ---- End of call -----------------------------------------------------------------------------------------

enum class EOCChannel : std::int32_t { Agent = 0, Customer = 1 };

struct EOCUtterance {
  std::string text;
  EOCChannel channel = EOCChannel::Agent;
  std::chrono::system_clock::time_point time;
};

struct TransferMatch {
  enum class Hit : std::int32_t {
    None = 0,
    T1_Commit = 1,
    T2_VerbCommit = 2,
    T2_Subordinate = 3,
    T3_StayOnLine = 4,
    T4_PermissionAsk = 5,
    T4_Accept = 6,
    T4_Decline = 7,
  };
};

struct VoicemailMatch {
  enum class Hit : std::int32_t { None = 0, Voicemail = 1 };
};

MIRVANE_API std::string_view to_string(TransferMatch::Hit hit);
MIRVANE_API std::string_view to_string(VoicemailMatch::Hit hit);

// Does the agent hand the call over, or the customer agree to it? `agentTexts` are earlier agent texts.
MIRVANE_API TransferMatch::Hit MatchTransfer(const EOCUtterance& utterance,
                                             const std::vector<std::string>& agentTexts);
// Is the customer's side an answering machine?
MIRVANE_API VoicemailMatch::Hit MatchVoicemail(const EOCUtterance& utterance);

struct EOCScore {
  float probability = 0;
  bool end_of_call = false;
};

struct EOCDecision {
  float probability = 0;
  bool end_of_call = false;
  TransferMatch::Hit transfer = TransferMatch::Hit::None;
  VoicemailMatch::Hit voicemail = VoicemailMatch::Hit::None;
};

// Tells from an utterance and those around it whether the call is ending.
class MIRVANE_API IEOC : public IModel {
 public:
  // May throw.
  virtual Result<EOCScore> Score(const std::vector<EOCUtterance>& past, const EOCUtterance& current,
                                 const std::vector<EOCUtterance>& future) = 0;

  // The score together with what the phrase matchers find. A failed score counts as "not ending".
  Result<EOCDecision> Evaluate(const std::vector<EOCUtterance>& past, const EOCUtterance& current,
                               const std::vector<EOCUtterance>& future) {
    EOCDecision decision;
    decision.voicemail = MatchVoicemail(current);
    std::vector<std::string> agent_texts;
    for (const EOCUtterance& utterance : past)
      if (utterance.channel == EOCChannel::Agent) agent_texts.push_back(utterance.text);
    decision.transfer = MatchTransfer(current, agent_texts);
    if (const Result<EOCScore> score = Score(past, current, future); score.ok()) {
      decision.probability = score.value().probability;
      decision.end_of_call = score.value().end_of_call;
    }
    return decision;
  }
};

// ---- Personal data ---------------------------------------------------------------------------------------

// Takes personal data out of transcripts, as far as the model's network and its rules find it.
class MIRVANE_API IPIIRedaction : public IModel {
 public:
  // The text after normalize_pii_input, with tags such as "[NAME]" in place of personal data. Markers of the
  // form "[<...>]" come back unchanged and in order. May throw.
  virtual Result<std::string> Redact(const std::string& text) = 0;
};

// Writes what was spelled out as it would be typed: "number four number two" becomes "42". Throws when the
// text is too much for a search, such as one word of a million letters.
MIRVANE_API std::string normalize_pii_input(const std::string& text);

// ---- Factories and free functions ------------------------------------------------------------------------

// New, unloaded objects; the caller deletes them. They throw when memory runs out.
MIRVANE_API IVoiceConverter* MirvaneVoiceConverter_Create();
MIRVANE_API ISpeakerEmbeddingExtractor* MirvaneSpeakerEmbeddingExtractor_Create();
MIRVANE_API ISTT* MirvaneSTT_Create();
MIRVANE_API IVadProcessor* MirvaneVadProcessor_Create();
MIRVANE_API IEOC* MirvaneEOC_Create();
MIRVANE_API IPIIRedaction* MirvanePIIRedaction_Create();

// The metadata document (JSON) of a model file followed by one NUL character, or an empty text when the file
// has none.
MIRVANE_API Result<std::string> GetFileMetadata(const std::string& path);

// Lets the library write its log into talvo_engine_YYYY-MM-DD.log in this directory as well. Only the first
// call in a process counts.
MIRVANE_API void SetLogsDir(const std::string& directory);

// "inference", or an empty text if the first call comes before any model object and before SetLogsDir.
MIRVANE_API const char* Mirvane_GetLoggerName();

}  // namespace talvo::nn
