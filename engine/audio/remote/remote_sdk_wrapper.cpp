// Nothing that may take long happens under mutex_.
#include "audio/remote/remote_sdk_wrapper.h"

#include <filesystem>
#include <utility>

#include "common/base64.h"
#include "common/log.h"

namespace talvo {
namespace {

// Keeps the process's client library running and hands voice converters what a session request
// needs: endpoints, translation parameters and the user's credentials. The setters store under
// mutex_ what they are told, and sessions get copies of it, so a change reaches the next request.
// Two locks divide the work: start_mutex_ is held throughout Initialize and Cleanup, mutex_ just
// while members are read or swapped. Where both are needed, start_mutex_ comes first. config_ is
// const and is read without a lock.
constexpr const char* kGlossary = "glossary_list";
constexpr const char* kDataSharing = "is_lt_data_sharing_enabled";
constexpr const char* kDisplayLatency = "display_translation_latency";
constexpr const char* kHideTextBoundary = "hide_output_text_boundary";
constexpr const char* kDisableSpeech = "disable_tts";

const char* Text(bool value) {
  return value ? "true" : "false";
}

// Starts a client, or logs why there is none.
std::shared_ptr<remote::IRemoteSDK> StartClient(const remote::SDKConfig& config) {
  try {
    Log().info("RemoteSDKWrapper: Creating RemoteSDK instance");
    std::shared_ptr<remote::IRemoteSDK> client = remote::CreateRemoteSDK();
    if (!client) {
      Log().error("RemoteSDKWrapper: Failed to create RemoteSDK instance");
      return nullptr;
    }
    Log().info("RemoteSDKWrapper: Initializing SDK with endpoint: {}", config.endpoint);
    if (const int result = client->Initialize(config); result != 0) {
      Log().error("RemoteSDKWrapper: SDK initialization failed with result: {}", result);
      return nullptr;
    }
    Log().info("RemoteSDKWrapper: SDK initialized successfully");
    return client;
  } catch (const std::exception& error) {
    Log().error("RemoteSDKWrapper: Exception during SDK initialization: {}", error.what());
    return nullptr;
  }
}

}  // namespace

RemoteSDKWrapper& RemoteSDKWrapper::GetInstance() {
  // Never destroyed: an SDK in a global variable of the host ends after this library's own.
  static auto& instance = *new RemoteSDKWrapper;
  return instance;
}

bool RemoteSDKWrapper::LoadConfig(const std::string&) {
  if (config_loaded_.exchange(true)) {
    Log().debug("RemoteSDKWrapper: Config already loaded");
  } else {
    Log().info(
        "RemoteInferenceConfig: Defaults set - account_id: {}, secure_media: {}, mic_enabled: {}, "
        "speaker_enabled: {}",
        config_.account_id, config_.secure_media, config_.mic.enabled, config_.speaker.enabled);
  }
  return true;
}

bool RemoteSDKWrapper::IsRemoteInferenceEnabled(DeviceType device) const {
  if (config_loaded_) return GetDeviceConfig(device).enabled;
  Log().warn("RemoteSDKWrapper::IsRemoteInferenceEnabled called but config not loaded");
  return false;
}

// The reference stays valid, since config_ never changes and the single instance is never
// destroyed. A device other than Microphone gets the speaker's values.
const RemoteDeviceConfig& RemoteSDKWrapper::GetDeviceConfig(DeviceType device) const {
  return device == DeviceType::Microphone ? config_.mic : config_.speaker;
}

bool RemoteSDKWrapper::Initialize(const std::string& base_dir) {
  // Held through the whole start, so a second caller waits and then finds the library running
  // instead of starting another. mutex_ must stay free meanwhile: IsInitialized and
  // GetSipEndpointForModel lock it themselves, and one thread can't lock a std::mutex twice.
  const std::lock_guard starting(start_mutex_);
  if (IsInitialized()) return true;
  // The endpoint is read once, at the start. One that UpdateLtParams stores later reaches new
  // session requests, but not this client until Cleanup and another Initialize.
  auto client = StartClient({.endpoint = GetSipEndpointForModel(ModelType::LanguageTranslation),
                             .account_id = config_.account_id,
                             .aux_text = config_.aux_text,
                             .secure_media = config_.secure_media,
                             .log_dir = std::filesystem::path(base_dir) / "logs"});
  const std::lock_guard lock(mutex_);
  sdk_ = std::move(client);
  return sdk_ != nullptr;
}

bool RemoteSDKWrapper::IsInitialized() const {
  const std::lock_guard lock(mutex_);
  return sdk_ != nullptr;
}

std::shared_ptr<remote::IRemoteSDK> RemoteSDKWrapper::GetSDK() const {
  const std::lock_guard lock(mutex_);
  if (!sdk_) Log().warn("RemoteSDKWrapper::GetSDK called but SDK not initialized");
  return sdk_;
}

void RemoteSDKWrapper::Cleanup() {
  const std::lock_guard starting(start_mutex_);
  std::shared_ptr<remote::IRemoteSDK> client;
  std::function<AuthContext()> provider;
  {
    const std::lock_guard lock(mutex_);
    // Both are taken out under the lock and used or destroyed after it, so a slow Shutdown doesn't
    // hold up threads that call GetSDK; they get null. lt_sip_endpoint_ and settings_ stay, so a
    // later Initialize still has its endpoint. A second Cleanup finds no client and skips
    // Shutdown.
    client.swap(sdk_);
    provider.swap(auth_context_provider_);
    lt_params_.clear();
  }
  if (client) {
    Log().info("RemoteSDKWrapper: Cleaning up RemoteSDK");
    client->Shutdown();
  }
  Log().info("RemoteSDKWrapper: Cleanup complete");
}

void RemoteSDKWrapper::SetAuthContextProvider(std::function<AuthContext()> provider) {
  const std::lock_guard lock(mutex_);
  auth_context_provider_ = std::move(provider);
  Log().info("RemoteSDKWrapper: AuthContextProvider registered");
}

AuthContext RemoteSDKWrapper::GetAuthContext() const {
  std::function<AuthContext()> provider;
  {
    const std::lock_guard lock(mutex_);
    // The copy keeps the function alive while it runs, even if Cleanup or SetAuthContextProvider
    // replaces the member meanwhile.
    provider = auth_context_provider_;
  }
  if (provider) return provider();
  Log().warn("RemoteSDKWrapper: No AuthContextProvider registered");
  return {};
}

void RemoteSDKWrapper::UpdateLtParams(const LtConfigurationInternal& config) {
  std::vector<std::string> words;
  // Base64 text has no comma, so a comma can separate the words: "hi" and "yes" become
  // "aGk=,eWVz". An empty list gives an empty text, and the key is then left out.
  for (const std::string& word : config.glossary_list) words.push_back(base64_encode(word));
  const std::string glossary = fmt::format("{}", fmt::join(words, ","));
  remote::Parameters params{{kDataSharing, Text(config.is_lt_data_sharing_enabled)},
                            {kDisplayLatency, Text(config.display_translation_latency)}};
  if (!glossary.empty()) params[kGlossary] = glossary;
  if (config.hide_output_text_boundary) params[kHideTextBoundary] = Text(true);
  if (config.disable_tts) params[kDisableSpeech] = Text(true);
  Log().info(
      "RemoteSDKWrapper: LT params updated - glossary_list: '{}', is_lt_data_sharing_enabled: {}, "
      "display_translation_latency: {}, hide_output_text_boundary: {}, disable_tts: {}",
      glossary, config.is_lt_data_sharing_enabled, config.display_translation_latency,
      config.hide_output_text_boundary, config.disable_tts);

  const std::lock_guard lock(mutex_);
  // Replaces the whole map, so an override from SetLtDisplayTranslationLatency ends here, and a
  // glossary or flag that config no longer has disappears.
  lt_params_ = std::move(params);
  // An empty endpoint means no change: the one stored earlier remains. The parameters are stored
  // by now in either case.
  if (config.sip_endpoint.empty() || config.sip_endpoint == lt_sip_endpoint_) return;
  Log().info("RemoteSDKWrapper: SIP endpoint updated '{}' -> '{}'", lt_sip_endpoint_, config.sip_endpoint);
  lt_sip_endpoint_ = config.sip_endpoint;
}

void RemoteSDKWrapper::SetLtDisplayTranslationLatency(bool display) {
  const std::lock_guard lock(mutex_);
  // Changes one key and leaves the others. Before the first UpdateLtParams the map then holds this
  // key alone.
  lt_params_[kDisplayLatency] = Text(display);
  Log().info("RemoteSDKWrapper: display_translation_latency overridden to {}", display);
}

remote::Parameters RemoteSDKWrapper::GetLanguageTranslationParams() const {
  const std::lock_guard lock(mutex_);
  return lt_params_;
}

void RemoteSDKWrapper::UpdateRemoteInferencingSettings(const RemoteInferencingSettings& settings) {
  const std::lock_guard lock(mutex_);
  settings_ = settings;
  const auto remote = [&](ModelType type) { return !settings.ForModel(type).empty(); };
  Log().info("RemoteSDKWrapper: AT/NC/SE remote inferencing settings updated (at={}, nc={}, se={})",
             remote(ModelType::AccentTranslation), remote(ModelType::NoiseCancellation),
             remote(ModelType::SpeechEnhancement));
}

std::string RemoteSDKWrapper::GetSipEndpointForModel(ModelType type) const {
  const std::lock_guard lock(mutex_);
  return type == ModelType::LanguageTranslation ? lt_sip_endpoint_ : settings_.ForModel(type);
}

// Language translation counts as remote even while its endpoint is empty; another product is
// remote once settings_ has an endpoint for it.
InferenceType RemoteSDKWrapper::Resolve(ModelType type) const {
  const bool remote = type == ModelType::LanguageTranslation || !GetSipEndpointForModel(type).empty();
  return remote ? InferenceType::Remote : InferenceType::Local;
}

}  // namespace talvo
