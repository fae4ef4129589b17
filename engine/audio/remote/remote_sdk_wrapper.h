// This process's one connection to the servers that convert sound, and what sessions on them need: who the
// user is, where the servers are, and the wishes of the user's group.
//
// The SDK tells the wrapper at login and with every heartbeat; voice converters ask it when they open a
// session. There is one wrapper per process, which all its SDKs share: what the last one told holds. Any
// thread may call it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "common/account_records.h"
#include "common/enums.h"
#include "ostrell/remote_sdk.h"

namespace talvo {

struct RemoteDeviceConfig {
  bool enabled = true;
  int sample_rate = 48000;  // of sessions for which nobody asks another
};

// How the client library is set up. Nothing changes these values.
struct RemoteInferenceConfig {
  bool secure_media = true;
  std::string account_id = "talvo_remote_user";
  std::string aux_text;
  RemoteDeviceConfig mic;
  RemoteDeviceConfig speaker;
};

class RemoteSDKWrapper {
 public:
  static RemoteSDKWrapper& GetInstance();

  // ---- The configuration

  // Reads no file: the built-in values hold. Always true.
  bool LoadConfig(const std::string& config_path);
  bool IsConfigLoaded() const { return config_loaded_; }
  // For the SDK's own devices. False before LoadConfig().
  bool IsRemoteInferenceEnabled(DeviceType device) const;
  const RemoteDeviceConfig& GetDeviceConfig(DeviceType device) const;

  // ---- The client library

  // Starts it unless it runs. False when it doesn't start; the next call tries again. Its logs go to "logs"
  // in the directory.
  bool Initialize(const std::string& base_dir);
  bool IsInitialized() const;
  // Empty, with a warning, while the library isn't running.
  std::shared_ptr<remote::IRemoteSDK> GetSDK() const;
  // Stops the library and forgets the user. Sessions that are still open can still be closed.
  void Cleanup();

  // ---- What sessions need

  // The provider may take long: it can ask the account service for a new token. It runs without a lock.
  void SetAuthContextProvider(std::function<AuthContext()> provider);
  AuthContext GetAuthContext() const;

  void UpdateLtParams(const LtConfigurationInternal& config);
  // For sessions that are opened from now on.
  void SetLtDisplayTranslationLatency(bool display);
  remote::Parameters GetLanguageTranslationParams() const;

  // The products that run on the servers, other than language translation.
  void UpdateRemoteInferencingSettings(const RemoteInferencingSettings& settings);
  // Empty for products that run on this machine.
  std::string GetSipEndpointForModel(ModelType type) const;
  InferenceType Resolve(ModelType type) const;

 private:
  RemoteSDKWrapper() = default;

  const RemoteInferenceConfig config_{};
  std::atomic<bool> config_loaded_ = false;
  std::mutex start_mutex_;    // held while the library starts or stops
  mutable std::mutex mutex_;  // held for moments only; guards all that follows
  std::shared_ptr<remote::IRemoteSDK> sdk_;
  std::function<AuthContext()> auth_context_provider_;
  remote::Parameters lt_params_;
  std::string lt_sip_endpoint_;
  RemoteInferencingSettings settings_;
};

}  // namespace talvo
