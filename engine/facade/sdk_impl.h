// The SDK as its host sees it: passes the host's requests to the cloud half, the audio processors and the
// engine's services (services/), and tells the host on the SDK thread what came of them.
//
// Every operation runs in Call(), which lets the SDK end while other threads are inside, and keeps exceptions
// from the host. What the cloud half reports arrives at the Handle... functions on the SDK thread.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "audio/service/audio_service.h"
#include "common/dispatcher.h"
#include "common/threads.h"
#include "common/timers.h"
#include "facade/cloud_sdk_wrapper.h"
#include "facade/ending.h"
#include "facade/gate.h"
#include "facade/next_event.h"
#include "facade/process_share.h"
#include "facade/processor_request.h"
#include "facade/processors.h"
#include "facade/user_session.h"
#include "metering/raw_usage.h"
#include "talvo/sdk.h"

namespace talvo {

class Services;

// What tests change.
struct SdkSetup {
  cloud_interop::CloudSdkWrapper::NewSdk new_sdk = xlink::new_sdk;
  std::chrono::milliseconds usage_period = std::chrono::minutes(1);  // between reports of converted sound
  DeviceManagerFactory device_manager = GetAudioDeviceManager;
  AudioElementFactory audio_element = GetAudioElement;
  SessionDelays session_delays;
};

class SdkImpl final : public ITalvoAppSdk {
 public:
  // An SDK that runs, and ends with its last pointer, wherever that goes. Throws std::runtime_error.
  static std::shared_ptr<SdkImpl> Create(AppInitParams params, const SdkSetup& setup = {});

  // Also tells why there is no processor.
  std::unique_ptr<IAudioProcessor> CreateAudioProcessor(const ProcessorAttributes& attributes,
                                                        ProcessorRefusal& refusal);

  // The SDK doesn't end as long as the result lives, which owns nothing when the end has come already.
  auto Enter() { return gate_->Enter(); }

  // ---- ITalvoSdk
  std::vector<AudioDevice> GetAudioDevices() override;
  void Synthesis(const SynthesisParams& params) override;
  void CachedActivateUserAsync() override;
  ActivationEventData CachedActivateUser() override;
  void ActivateUserAsync(const std::string& group_id, const std::string& user_id, bool force) override;
  ActivationEventData ActivateUser(const std::string& group_id, const std::string& user_id,
                                   bool force) override;
  SdkResult ActivateApiKey(const std::string& api_key) override;
  void DeactivateUserAsync() override;
  DeactivationEventData DeactivateUser() override;
  void SubmitFeedbackAsync(bool satisfied, const std::string& description) override;
  FeedbackEventData SubmitFeedback(bool satisfied, const std::string& description) override;
  std::string GetVersion() override;
  std::map<ModelType, std::string> GetModelVersions() override;
  SdkResult StartSpeakerEnrollment(const std::string& device_id, VoicePersonalisationType type) override;
  void StopSpeakerEnrollment(VoicePersonalisationType type) override;
  std::unique_ptr<IAudioProcessor> CreateAudioProcessor(const ProcessorAttributes& attributes) override;

  // ---- ITalvoAppSdk
  void InstallerIdVerifyAsync(const std::string& installer_id) override;
  void AutoActivateUserAsync(bool force) override;
  ActivationEventData AutoActivateUser(bool force) override;
  void SendTelemetryEvent(std::uint8_t event_type, const std::string& json) override;
  std::string GetProxyForURL(const std::string& url) override;
  void UpdatePreference(const PreferenceUpdate& update) override;
  void SendEmailPasscodeAsync(const std::string& email) override;
  void VerifyEmailPasscodeAsync(const std::string& passcode, bool force) override;
  void OAuth2Authenticate(const OAuth2Config& config) override;
  void SubmitOnboardingFormAsync(const OnboardingForm& form) override;
  bool IsRemoteInference() override;
  std::uint8_t GetPortalVersion() override;
  void StopCallAsync() override;
  void GetCallListAsync(std::uint32_t page_size) override;
  void GetCallInsightsAsync(const std::string& call_id) override;
  void UpdateCallInsightsAsync(const std::string& call_id, const UpdateCallInsightsData& changes) override;
  void SetLtDisplayTranslationLatency(bool display) override;
  void SetDebugOptions(const std::map<std::string, std::string>& options) override;

 private:
  SdkImpl(AppInitParams params, const SdkSetup& setup);
  ~SdkImpl() override;

  // ---- The end. RequestStop() returns at once, Stop() when no thread is left that knows the object.
  static void End(SdkImpl* sdk);
  void RequestStop();
  void Stop();

  // ---- Operations
  using Refusal = std::optional<SdkResult>;  // what speaks against the host's request, if anything does

  template <typename Body>
  auto Call(const Body& body) noexcept;
  template <typename Event>
  void Answer(const std::function<void(const Event&)>& callback, const Refusal& refusal);
  Refusal RefuseToWait() const;
  Refusal RunOnSdkThread(const Dispatcher::Function& body);
  template <typename Event>
  Event Await(NextEvent<Event>& events, const std::function<Refusal()>& request);

  // `request` has the cloud half begin a login of some kind.
  template <typename Request>
  Refusal LogIn(const Request& request);
  template <typename Request>
  void LogInAsync(const Request& request);
  template <typename Request>
  ActivationEventData LogInAndWait(const Request& request);
  Refusal LogOut();

  // ---- On the SDK thread
  cloud_interop::EventCallbacks MakeEventCallbacks();
  void BeginSession(const ActivationEventDataInternal& login);
  void HandleActivationEvent(const ActivationEventDataInternal& login);
  void HandleDeactivationEvent(const DeactivationEventData& logout);
  void HandleHeartbeatEvent(const HeartbeatEventDataInternal& heartbeat);
  void HandleFeedbackEvent(const FeedbackEventData& feedback);
  void HandleLostEvent();  // this and the next on any thread
  void EndLostSession();
  void FlushRawUsage();  // on any thread

  const HomeProcess home_;
  // In the order in which they start. They end in the opposite one.
  const AppInitParams params_;
  const std::shared_ptr<Gate> gate_ = std::make_shared<Gate>();
  Dispatcher dispatcher_;
  const ProcessShare process_share_;
  UserSession user_;  // this and the next three hear of lost events as long as the cloud half lives
  NextEvent<ActivationEventData> activations_;
  NextEvent<DeactivationEventData> deactivations_;
  NextEvent<FeedbackEventData> feedbacks_;
  cloud_interop::CloudSdkWrapper cloud_;
  int overtaken_sessions_ = 0;  // whose login was told and whose logout wasn't yet; for the SDK thread
  RawUsageTracker usage_;
  std::mutex usage_mutex_;  // keeps its reports in the order of their totals
  Processors processors_;
  std::unique_ptr<Services> services_;  // until Stop()
  RecurringTimer usage_timer_;
  std::optional<Thread> thread_;
};

}  // namespace talvo
