// How a group uses the product, as the account service delivers it with the group's entitlements.
//
// Members that the service may leave out begin with what then holds. A product that the group has not
// configured works as a newly made configuration says.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "types/enums.h"
#include "types/settings.h"
#include "utils/text/times.h"

namespace talvo_sdk::user::v3 {

// The directions in which a product works. Outbound is what the user says, inbound what the user hears.
enum class SynthesisMode : std::uint8_t { BiDirectional, Inbound, Outbound };

enum class PerformanceTier : std::uint8_t { Standard, Advanced };

std::span<const json::EnumName> json_names(SynthesisMode);
std::span<const json::EnumName> json_names(PerformanceTier);

// Lets a server run the models of a product.
struct RemoteInferencingConfig {
  std::string sip_endpoint;  // empty: the models run here after all

  void fields(json::Fields& f);
};

struct SynthesisStates {
  bool outbound = false;
  bool inbound = false;
};

// Accent translation.
struct AtConfiguration {
  std::optional<std::string> at_fallback_feature_key;
  std::optional<std::uint32_t> audio_quality_in_k_hz;
  std::optional<std::string> model_version;  // outbound
  std::optional<PerformanceTier> performance_tier;
  std::optional<std::string> source_accent;  // of both directions
  std::optional<std::string> target_accent;
  SynthesisMode at_mode = SynthesisMode::Outbound;
  std::string model_parameters = "at_vi_auto";
  std::string inbound_model_parameters = "at_st_vad_with_rt";
  std::optional<std::string> inbound_target_accent;
  std::optional<std::string> inbound_model_version;
  std::optional<RemoteInferencingConfig> remote_inferencing_config;

  SynthesisStates get_synthesis_states() const;

  void fields(json::Fields& f);
};

// Noise cancellation.
struct NcConfiguration {
  std::optional<std::uint32_t> audio_quality_in_k_hz;
  std::optional<std::string> inbound_model_version;
  SynthesisMode nc_mode = SynthesisMode::Outbound;
  std::optional<std::string> outbound_model_version;
  std::optional<PerformanceTier> performance_tier;
  std::optional<RemoteInferencingConfig> remote_inferencing_config;

  void fields(json::Fields& f);
};

// Speech enhancement.
struct SeConfiguration {
  std::optional<std::string> inbound_model_version;
  SynthesisMode se_mode = SynthesisMode::BiDirectional;
  std::optional<std::string> outbound_model_version;
  std::string outbound_model_parameters = "se_vi_auto";
  std::string inbound_model_parameters = "se_st_vad_with_rt";
  std::optional<RemoteInferencingConfig> remote_inferencing_config;

  void fields(json::Fields& f);
};

struct GroupSettings {
  std::string timezone;
  std::string app_version;
  types::enums::AuthenticationMechanism endpoint_authentication_mode =
      types::enums::AuthenticationMechanism::Unknown;
  bool is_feedback_submission_enabled = false;
  bool is_toggle_ability_enabled = false;  // the user may switch the voice features on and off
  bool is_stream_control_enabled = false;
  // Seconds between heartbeats and between the reports of usage and of calls. 0: use the default.
  std::uint64_t hb_frequency_in_seconds = 0;
  std::uint64_t counters_frequency_in_seconds = 0;
  std::uint64_t call_counter_frequency_in_seconds = 0;
  bool enable_talvo_mic_by_default = false;
  bool enable_talvo_speaker_by_default = false;
  bool is_volume_optimization_enabled = false;
  bool is_echo_cancellation_enabled = false;
  bool is_voice_personalization_enabled = false;
  bool is_hear_your_voice_enabled = true;
  types::structs::WidgetConfiguration widget_configuration;
  std::optional<AtConfiguration> at_configuration;
  std::optional<NcConfiguration> nc_configuration;
  std::optional<SeConfiguration> se_configuration;
  types::structs::DownloadPreferences download_preferences;
  std::optional<types::structs::LtConfiguration> lt_configuration;
  bool is_mic_mute_allowed = false;
  bool is_speaker_mute_allowed = false;
  bool auto_enable_talvo_on_launch = false;
  bool is_voice_selection_disabled = false;
  std::string app_config_cdn_url;
  times::Instant last_updated_at;
  std::uint32_t models_retention_limit = 0;  // how many versions of a model stay on disk
  std::optional<types::structs::QsiConfiguration> qsi_configuration;
  types::structs::MicrophoneVolumeConfiguration microphone_volume_configuration;
  types::structs::SpeakerVolumeConfiguration speaker_volume_configuration;

  // What the host is told of them. The caller adds what follows from the group's features and the login:
  // whether speech intelligence is enabled, and the requested synthesis states.
  types::structs::Settings to_settings() const;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::user::v3
