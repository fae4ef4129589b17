// What a host gives the SDK when it creates it: where things lie, and whom to call when something happens.
//
//   talvo::InitParams params;
//   params.storage_dir = "/var/lib/softphone/talvo";
//   params.models_dir = "/usr/share/softphone/models";
//   params.events.activation_notify = [](const talvo::ActivationEventData& login) { ... };
//
// Every callback may stay empty. They run one after the other on the SDK's own thread, which has other work
// too: a callback returns soon, and copies what it wants to keep. What it refers to must live as long as the
// SDK, which keeps a copy of the record.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "talvo/account.h"
#include "talvo/audio_events.h"
#include "talvo/call_insights.h"
#include "talvo/enums.h"

namespace talvo {

struct SdkEvents {
  // The list of audio devices changed.
  std::function<void(const std::vector<AudioDevice>&)> audio_devices_notify;
  // A login ended, well or not.
  std::function<void(const ActivationEventData&)> activation_notify;
  // The user was logged out, by the host or by the account service.
  std::function<void(const DeactivationEventData&)> deactivation_notify;
  // The group's settings were read again.
  std::function<void(const HeartbeatEventData&)> heartbeat_notify;
  // Feedback was sent, or could not be.
  std::function<void(const FeedbackEventData&)> feedback_notify;
  // A program began or ceased to use a device.
  std::function<void(const DeviceInUseData&)> device_in_use_notify;
  // A call began or ended.
  std::function<void(const CallTrackEventData&)> call_track_notify;
  // An enrolment of the speaker's voice ended.
  std::function<void(const VoicePersonalisationResult&)> voice_personalisation_notify;
  // A direction's connection to the servers that convert its sound changed.
  std::function<void(const PipelineStateEventData&)> pipeline_state_notify;
  // Language translation: a transcript, the languages that were settled on, the delay.
  std::function<void(const TranscriptEventData&)> transcript_notify;
  std::function<void(const LanguageRouteEventData&)> language_route_notify;
  std::function<void(const SpeechLatencyEventData&)> speech_latency_notify;
  // Models that the user's group has chosen became ready for use, or ceased to be. Audio processors don't
  // follow that choice: they run the newest ones in `models_dir`.
  std::function<void(const std::vector<ModelReadyStatus>&)> model_ready_notify;
  // A model was loaded for one of the SDK's own devices; an audio processor's is not told.
  std::function<void(const ModelLoadEventData&)> model_load_notify;
  // Meant for conversion that is switched on or off in some direction. This version never calls it.
  std::function<void(const SynthesisStateEventData&)> synthesis_state_notify;
};

// For an agent's desktop application, which shows more than a softphone.
struct AppSdkEvents : SdkEvents {
  // A heartbeat told whether the service is well.
  std::function<void(const HealthCheckEventData&)> health_check_notify;
  // There is a new version of the application.
  std::function<void(const AutoUpdateEventData&)> auto_update_notify;
  // Answers to the application's requests.
  std::function<void(const InstallerIdVerifyData&)> installer_id_verify_notify;
  std::function<void(const OnboardingEventData&)> onboarding_notify;
  std::function<void(const SendPasscodeEventData&)> send_passcode_notify;
  std::function<void(const CallListEventData&)> call_list_notify;
  std::function<void(const CallInsightsEventData&)> call_insights_notify;
  // An update failed. The insights are always absent.
  std::function<void(const std::string& call_id, const std::optional<InsightsData>& insights)>
      call_insights_update_notify;
  // Speech intelligence has all its models, or no longer.
  std::function<void(bool ready)> qsi_models_readiness_notify;
};

struct InitParamsBase {
  EnvironmentType env = EnvironmentType::prod;
  // For the SDK's data; logs go to "logs" inside. SDKs that share it send each other's waiting telemetry, so
  // those of different accounts or environments need directories of their own.
  std::string storage_dir = "./";
  std::string models_dir = "./";  // model files that came with the program
  std::string dyn_models_dir;     // model files that the SDK downloads; empty: inside storage_dir
  std::string microphone_name;    // how the SDK's own devices are called; empty: "Talvo Microphone"
  std::string speaker_name;       // and "Talvo Speaker"
};

struct InitParams : InitParamsBase {
  SdkEvents events;
};

struct AppInitParams : InitParamsBase {
  AppSdkEvents events;
};

}  // namespace talvo
