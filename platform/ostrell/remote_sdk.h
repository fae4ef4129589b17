// The client library of the servers that convert sound: what our code uses of it.
//
// The vendor delivers libOstrell as a closed library. The one that is built here takes its place on machines
// without it (stand_in.cpp): it needs no network and "converts" by halving the sound.
//
//   std::shared_ptr<IRemoteSDK> client = CreateRemoteSDK();
//   client->Initialize({.endpoint = "sip.example.com"});
//   auto session = client->CreateAudioProcessor(params, result, on_state, on_text, on_route, on_latency);
//   session->Process(block, converted);
//   client->DestroyAudioProcessor(session);  // no callback runs after this
//
// Results of type int are 0 for success. Callbacks run on threads of the library. Both objects are released
// through their shared pointers.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#define OSTRELL_API __attribute__((visibility("default")))

namespace talvo::remote {

using Parameters = std::map<std::string, std::string>;

struct SDKConfig {
  std::string endpoint;
  std::string account_id;
  std::string aux_text;
  bool secure_media = true;
  std::string log_dir = ".";
};

struct LanguageConfig {
  std::string language_in;
  std::string language_out;
  std::string conversation_id;
  Parameters params;
};

struct JitterBuffer {
  std::int32_t jbMaxMs = 0;
  std::int32_t jbInitPrefetchMs = 0;
  std::int32_t jbMinPrefetchMs = 0;
  std::int32_t jbMaxPrefetchMs = 0;
};

// What a session does. Either `model` or `language` is set.
struct AudioParams {
  std::string model;
  std::optional<LanguageConfig> language;
  std::uint32_t sample_rate = 8000;
  std::string endpoint;
  Parameters params;
  std::optional<JitterBuffer> jitter_buffer;  // without it the library decides
  bool use_pcm16 = false;

  static AudioParams WithLanguages(std::string language_in, std::string language_out,
                                   std::uint32_t sample_rate, std::string conversation_id, Parameters params,
                                   std::string endpoint) {
    return {.language = LanguageConfig{std::move(language_in), std::move(language_out),
                                       std::move(conversation_id), std::move(params)},
            .sample_rate = sample_rate,
            .endpoint = std::move(endpoint)};
  }
};

enum class ProcessorState : int { Connecting = 0, Connected = 1, Failed = 2, Disconnected = 3 };

// One session.
class IAudioProcessor {
 public:
  // Sends the mono samples in `in` and puts into the empty `out` what has come back, which may be nothing.
  virtual void Process(const std::vector<float>& in, std::vector<float>& out) = 0;
  virtual int GetState() = 0;  // a ProcessorState
  virtual int UpdateLanguageConfig(const LanguageConfig& config) = 0;

 protected:
  ~IAudioProcessor() = default;
};

class IRemoteSDK {
 public:
  using StateCallback = std::function<void(ProcessorState, std::string reason)>;
  using TextCallback = std::function<void(const std::string&)>;

  virtual int Initialize(const SDKConfig& config) = 0;
  // Opens a session, or sets `result` to why not and returns nothing.
  virtual std::shared_ptr<IAudioProcessor> CreateAudioProcessor(AudioParams& params, int& result,
                                                                StateCallback on_state,
                                                                TextCallback on_transcript,
                                                                TextCallback on_language_route,
                                                                TextCallback on_speech_latency) = 0;
  virtual int DestroyAudioProcessor(const std::shared_ptr<IAudioProcessor>& processor) = 0;
  virtual int Shutdown() = 0;

 protected:
  ~IRemoteSDK() = default;
};

OSTRELL_API std::shared_ptr<IRemoteSDK> CreateRemoteSDK();

}  // namespace talvo::remote
