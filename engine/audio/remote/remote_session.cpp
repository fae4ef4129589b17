// The keys and values in here are those that the servers know.
#include "audio/remote/remote_session.h"

#include <utility>

#include "audio/remote/remote_sdk_wrapper.h"
#include "common/log.h"
#include "thread/thread.h"

namespace talvo {
namespace {

// Accents are converted while both sides talk, so the delay counts more than a lost packet.
constexpr remote::JitterBuffer kLowLatency{
    .jbMaxMs = 300, .jbInitPrefetchMs = 100, .jbMinPrefetchMs = 100, .jbMaxPrefetchMs = 300};

// Leaves out what is empty: without a registered provider GetAuthContext returns an empty context,
// and the request goes out with none of the three keys. The provider runs inside this call, which
// takes as long as the provider does.
void AddCredentials(remote::Parameters& params) {
  const AuthContext user = RemoteSDKWrapper::GetInstance().GetAuthContext();
  if (!user.group_id.empty()) params["group_id"] = user.group_id;
  if (!user.user_id.empty()) params["user_id"] = user.user_id;
  if (!user.access_token.empty()) params["access_token"] = user.access_token;
}

SessionRequest RequestTranslation(const ModelLoadConfig& config, remote::AudioParams& request) {
  if (!config.language_config) {
    Log().error("VoiceConverterRemote: Invalid ModelLoadConfig - missing language config");
    return SessionRequest::kImpossible;
  }
  const ModelLoadConfig::LanguageConfig& languages = *config.language_config;
  // A copy of the group's parameters, to which this session's own are added; the wrapper's map
  // stays as it is.
  remote::Parameters params = RemoteSDKWrapper::GetInstance().GetLanguageTranslationParams();
  // A voice is named for the microphone alone. There a masculine voice_type gives direction
  // "outbound" and voice_id "default_masculine", and any other type gives "default_feminine"; the
  // speaker sends "inbound" and no voice_id.
  if (config.device_type == DeviceType::Microphone) {
    const bool masculine = languages.voice_type == VoiceType::Masculine;
    params["direction"] = "outbound";
    params["voice_id"] = masculine ? "default_masculine" : "default_feminine";
  } else {
    params["direction"] = "inbound";
  }
  AddCredentials(params);
  request.language = remote::LanguageConfig{.language_in = languages.language_in,
                                            .language_out = languages.language_out,
                                            .conversation_id = languages.conversation_id,
                                            .params = std::move(params)};
  return SessionRequest::kReady;
}

SessionRequest RequestVoice(const ModelLoadConfig& config, remote::AudioParams& request) {
  if (!config.model_config) {
    Log().error("VoiceConverterRemote: Invalid ModelLoadConfig - missing config");
    return SessionRequest::kImpossible;
  }
  const std::string_view product = GetEnumName(config.model_type);
  const ModelLoadConfig::ModelConfig& model = *config.model_config;
  // Tested before the endpoint, so that a request lacking both is kNotYet, which OpenSession takes
  // for success, and not kImpossible, which it takes for failure.
  if (model.ml_model_key.empty()) {
    Log().info("VoiceConverterRemote: ml_model_key not yet available for {}, deferring remote session",
               product);
    return SessionRequest::kNotYet;
  }
  if (request.endpoint.empty()) {
    Log().warn("VoiceConverterRemote: sip endpoint not configured for {}", product);
    return SessionRequest::kImpossible;
  }
  request.model = model.ml_model_key;
  request.use_pcm16 = model.use_pcm16;
  request.params = {{"feature_key", model.feature_key},
                    {"feature_name", model.feature_name},
                    {"parent_feature_key", model.parent_feature_key}};
  if (!model.speaker_embedding.empty()) request.params["speaker_embedding"] = model.speaker_embedding;
  AddCredentials(request.params);
  if (config.model_type == ModelType::AccentTranslation) request.jitter_buffer = kLowLatency;
  return SessionRequest::kReady;
}

// Runs in a destructor, so that what the library throws would end the host.
void Close(remote::IRemoteSDK& client, const std::shared_ptr<remote::IAudioProcessor>& processor, bool last) {
  // Generic, because the failure is either the library's number or the text of an exception.
  const auto log_failure = [last](const auto& result) {
    if (last) {
      Log().error("VoiceConverterRemote: Failed to destroy audio processor, result: {}", result);
    } else {
      Log().warn("VoiceConverterRemote: Failed to destroy processor, result: {}", result);
    }
  };
  Log().info("VoiceConverterRemote: Destroying audio processor");
  try {
    if (const int result = client.DestroyAudioProcessor(processor); result != 0) log_failure(result);
  } catch (const std::exception& error) {
    log_failure(error.what());
  }
}

}  // namespace

// Sets what both kinds of request share, then lets the model type choose the rest. The endpoint
// must be set first, since RequestVoice gives up when it is empty. When the result isn't kReady,
// the request is only partly filled and mustn't be used to open a session.
SessionRequest MakeSessionRequest(const ModelLoadConfig& config, int sample_rate,
                                  remote::AudioParams& request) {
  request.sample_rate = static_cast<std::uint32_t>(sample_rate);
  request.endpoint = RemoteSDKWrapper::GetInstance().GetSipEndpointForModel(config.model_type);
  return config.model_type == ModelType::LanguageTranslation ? RequestTranslation(config, request)
                                                             : RequestVoice(config, request);
}

std::unique_ptr<RemoteSession> RemoteSession::Open(remote::AudioParams request,
                                                   const std::shared_ptr<RemoteReports>& reports) {
  const std::shared_ptr<remote::IRemoteSDK> client = RemoteSDKWrapper::GetInstance().GetSDK();
  if (!client) {
    Log().error("VoiceConverterRemote: Failed to get RemoteSDK instance");
    return nullptr;
  }
  Log().info("VoiceConverterRemote: Creating audio processor - model: {}, sample_rate: {}, endpoint: {}",
             request.language ? "translation" : request.model, request.sample_rate, request.endpoint);
  int result = 0;
  // The callbacks hold the reports and not the session, which doesn't exist until this call has
  // returned.
  std::shared_ptr<remote::IAudioProcessor> processor = client->CreateAudioProcessor(
      request, result,
      [reports](remote::ProcessorState state, const std::string& reason) { reports->OnState(state, reason); },
      [reports](const std::string& text) { reports->OnTranscript(text); },
      [reports](const std::string& text) { reports->OnLanguageRoute(text); },
      [reports](const std::string& text) { reports->OnSpeechLatency(text); });
  // Both are tested, so a null processor counts as a failure even when result is still 0.
  if (result != 0 || !processor) {
    Log().error("VoiceConverterRemote: Failed to create audio processor, result: {}", result);
    return nullptr;
  }
  Log().info("VoiceConverterRemote: Audio processor created successfully");
  // The constructor is private, so std::make_unique can't reach it. The session keeps its own
  // pointer to the client and can still destroy its processor after Cleanup has dropped the
  // wrapper's pointer.
  return std::unique_ptr<RemoteSession>(new RemoteSession(client, std::move(processor)));
}

RemoteSession::~RemoteSession() {
  // The closure takes the pointers out of the object and copies last_, because on a thread of its
  // own it may run after the object is gone.
  const auto close = [client = std::move(client_), processor = std::move(processor_), last = last_] {
    Close(*client, processor, last);
  };
  // The library waits for its callbacks, and this may be one of them.
  if (RemoteReports::OnReportingThread()) {
    // Nobody joins this thread, so it is detached. The destructor may return here before the
    // session is closed, and a failure to close it shows in the log alone.
    pthread_detach(platform::StartThread("TalvoCloseTd", close));
  } else {
    close();
  }
}

}  // namespace talvo
