// The Talvo SDK: changes a voice while it is spoken, and keeps the user's session with the cloud.
//
//   talvo::InitParams params;
//   params.storage_dir = "/var/lib/softphone/talvo";
//   params.models_dir = "/usr/share/softphone/models";
//   const std::shared_ptr<talvo::ITalvoSdk> sdk = talvo::CreateTalvoSdk(params);
//
//   if (const auto login = sdk->ActivateApiKey(key); !login.success) return Fail(login.message);
//
//   talvo::ProcessorAttributes attributes;
//   attributes.audio_attributes.sampling_rate = 48000;
//   attributes.audio_attributes.model_name = "nc";
//   attributes.audio_attributes.cloud_inferencing = false;  // on this machine
//   const auto processor = sdk->CreateAudioProcessor(attributes);
//   const talvo::AudioFrame converted = processor->ProcessFrame({samples, 480});
//
// Any thread may call any operation at any time, also from inside a callback. Operations report failures in
// their results; none throws. Those named ...Async return at once and answer through the callback named
// beside them; their other form waits for the same answer. Inside a callback the waiting forms fail at once,
// since the answer may need its thread. ActivateApiKey, GetModelVersions, StartSpeakerEnrollment and
// IsRemoteInference do run in the callbacks of their own SDK; in any other they fail, or give nothing.
//
// The SDK ends when its last pointer goes, on whatever thread and at whatever moment. Waiting calls then end
// with a failure, and processors that still live return empty frames. Inside a callback the pointer goes at
// once and the SDK when the callback has returned; the next SDK and the end of the program wait for that.
//
// In a forked child the parent's SDK fails at once in all that it is asked, and letting go of it does nothing.
// The child may create its own, but it is better to fork first.
//
// "The SDK's own devices" are a virtual microphone and a virtual speaker, which other programs choose in place
// of the real ones. This system doesn't have them.
//
// Several SDKs may live in one process. They share one log, in the first one's directory, and the addresses
// of the servers that convert sound, which each login and heartbeat sets for all. The log ends with the last
// SDK; one that is created after that has none.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "talvo/init_params.h"
#include "talvo/processor.h"
#include "talvo/requests.h"

#define TALVO_CPP_API __attribute__((visibility("default")))

namespace talvo {

class TALVO_CPP_API ITalvoSdk {
 public:
  virtual ~ITalvoSdk();

  // The machine's sound devices, without the SDK's own. On this system the SDK sees none.
  virtual std::vector<AudioDevice> GetAudioDevices() = 0;
  // Conversion of the SDK's own devices. Without them this only logs a warning.
  virtual void Synthesis(const SynthesisParams& params) = 0;

  // ---- Logins: activation_notify. While a user is logged in, every further login fails.

  // With what the last login left behind.
  virtual void CachedActivateUserAsync() = 0;
  virtual ActivationEventData CachedActivateUser() = 0;
  // `force` ends a session that the user has elsewhere.
  virtual void ActivateUserAsync(const std::string& group_id, const std::string& user_id, bool force) = 0;
  virtual ActivationEventData ActivateUser(const std::string& group_id, const std::string& user_id,
                                           bool force) = 0;
  // Waits for the services; no callback follows.
  virtual SdkResult ActivateApiKey(const std::string& api_key) = 0;

  virtual void DeactivateUserAsync() = 0;  // deactivation_notify
  virtual DeactivationEventData DeactivateUser() = 0;

  // Sends the user's opinion together with the SDK's logs: feedback_notify.
  virtual void SubmitFeedbackAsync(bool satisfied, const std::string& description) = 0;
  virtual FeedbackEventData SubmitFeedback(bool satisfied, const std::string& description) = 0;

  virtual std::string GetVersion() = 0;
  // The microphone's model for each voice product that has one: the group's choice, or else the best one that
  // came with the program. Audio processors don't follow that choice: they run the newest in `models_dir`.
  virtual std::map<ModelType, std::string> GetModelVersions() = 0;

  // ---- Enrolment: accent translation learns the user's own voice from a recording, of a minute at most.

  // Records from one of GetAudioDevices(). Needs a logged-in user, and no other enrolment running.
  virtual SdkResult StartSpeakerEnrollment(const std::string& device_id, VoicePersonalisationType type) = 0;
  // Returns at once and answers through voice_personalisation_notify. A voice that is accepted takes the place
  // of the former one, also in the user's account. An enrolment of the other type goes on.
  virtual void StopSpeakerEnrollment(VoicePersonalisationType type) = 0;

  // ---- Conversion of the host's own sound

  // Null when the request is refused; the log says why. Needs a logged-in user whose group has the model, and
  // waits for the service that knows. Create a processor before its call begins.
  virtual std::unique_ptr<IAudioProcessor> CreateAudioProcessor(const ProcessorAttributes& attributes) = 0;
};

// For an agent's desktop application, which does more than a softphone.
class TALVO_CPP_API ITalvoAppSdk : public ITalvoSdk {
 public:
  // Looks up which logins this installation allows: installer_id_verify_notify.
  virtual void InstallerIdVerifyAsync(const std::string& installer_id) = 0;

  // Logs in the user of this machine, after a successful InstallerIdVerifyAsync: activation_notify.
  virtual void AutoActivateUserAsync(bool force) = 0;
  virtual ActivationEventData AutoActivateUser(bool force) = 0;

  // An event of the application, as JSON. While a user is logged in, these types have an effect, but 7, 12 and
  // 16 have none for an older account:
  //    2      who the user of an older account is, which later events then tell:
  //           {"data":{"talvoId":"acme.ann","workspaceKey":"w1","teamId":"7"}}
  //    6, 8   the screen is locked, unlocked: pauses the reports of usage, and loses no sound. The durations of
  //           login and features leave the locked time out, unless it ends with a logout. The text is free, but
  //           for an older account {"data":{}}
  //    7      a call starts: {"data":{"callId":"c1","startTime":"2025-01-01T10:00:00Z"}}; with "endTime" it ends
  //    9, 11  voice personalisation, frame drops: {"data":{...}}
  //    10     anything else that the service should know: {"data":{"name":"...","properties":{...}}}
  //    12     the endpoint's state has changed: {"states":{"micEngagedStatus":true}}
  //    16     the totals of processed sound, by which the customer is billed; the SDK sends these itself
  // A text that can't be read changes nothing.
  virtual void SendTelemetryEvent(std::uint8_t event_type, const std::string& json) = 0;
  // The proxy that the desktop's settings name; on this system always empty. Requests go through the one that
  // the environment names, which isn't told here.
  virtual std::string GetProxyForURL(const std::string& url) = 0;
  virtual void UpdatePreference(const PreferenceUpdate& update) = 0;

  virtual void SendEmailPasscodeAsync(const std::string& email) = 0;                   // send_passcode_notify
  virtual void VerifyEmailPasscodeAsync(const std::string& passcode, bool force) = 0;  // activation_notify
  virtual void OAuth2Authenticate(const OAuth2Config& config) = 0;                     // activation_notify
  virtual void SubmitOnboardingFormAsync(const OnboardingForm& form) = 0;              // onboarding_notify

  // Whether the SDK's own microphone is converted on the vendor's servers.
  virtual bool IsRemoteInference() = 0;
  // Which account service the user is logged in with: 0 none, 1 the older, 2 the current one.
  virtual std::uint8_t GetPortalVersion() = 0;

  // Ends the call on the SDK's own devices, if there is one, though the softphone still holds them:
  // call_track_notify. The next caller's first word begins another.
  virtual void StopCallAsync() = 0;

  virtual void GetCallListAsync(std::uint32_t page_size) = 0;         // call_list_notify
  virtual void GetCallInsightsAsync(const std::string& call_id) = 0;  // call_insights_notify
  // call_insights_update_notify, only after a failure
  virtual void UpdateCallInsightsAsync(const std::string& call_id, const UpdateCallInsightsData& changes) = 0;

  // Whether translation sessions that start from now on report their delay.
  virtual void SetLtDisplayTranslationLatency(bool display) = 0;

  // For the SDK's own devices; there are none on this system, so no file is written. Returns at once. What is
  // not listed here is logged and skipped.
  //   "audio_dumps"            "start" or "stop": writes the sound of each stage into the log's directory, in
  //                            every environment but production
  //   "model_config_override"  the text of a model_config.json, in place of the storage directory's
  virtual void SetDebugOptions(const std::map<std::string, std::string>& options) = 0;
};

// These two throw std::runtime_error when the SDK can't start; the text says what to mend. Inside a callback
// they always do.
TALVO_CPP_API std::shared_ptr<ITalvoSdk> CreateTalvoSdk(const InitParams& params);
TALVO_CPP_API std::shared_ptr<ITalvoAppSdk> CreateTalvoAppSdk(const AppInitParams& params);

}  // namespace talvo
