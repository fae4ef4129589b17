// What the engine keeps of logins and heartbeats beyond what the host sees (talvo/account.h). A record whose
// name ends in Internal begins with the host's record of the same name, where there is one.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "talvo/account.h"
#include "talvo/requests.h"

namespace talvo {

// ---- Products --------------------------------------------------------------------------------------------

struct SdkFeature {
  std::string feature_key;
  std::string ml_model_key;  // what a host puts into AudioAttributes::model_name
  std::string parent_feature_key;
};

struct SdkFeatures {
  std::vector<SdkFeature> sdk_features;
};

// ---- Conversion on the vendor's servers ------------------------------------------------------------------

// Who opens a session there. Texts are empty when unknown.
struct AuthContext {
  std::string group_id;
  std::string user_id;
  std::string access_token;
};

struct RemoteInferencingConfigInternal {
  std::string sip_endpoint;
};

// The products that run there. A product without an entry runs on this machine.
struct RemoteInferencingSettings {
  std::optional<RemoteInferencingConfigInternal> at;
  std::optional<RemoteInferencingConfigInternal> nc;
  std::optional<RemoteInferencingConfigInternal> se;

  // The product's endpoint, or an empty text.
  std::string ForModel(ModelType type) const {
    const auto endpoint = [](const std::optional<RemoteInferencingConfigInternal>& product) {
      return product ? product->sip_endpoint : std::string();
    };
    switch (type) {
      case ModelType::AccentTranslation:
        return endpoint(at);
      case ModelType::NoiseCancellation:
        return endpoint(nc);
      case ModelType::SpeechEnhancement:
        return endpoint(se);
      default:
        return {};
    }
  }
};

// A language-translation session.
struct LtConfigurationInternal {
  std::vector<std::string> glossary_list;  // words that are not translated
  bool is_lt_data_sharing_enabled = false;
  std::string sip_endpoint;
  bool display_translation_latency = false;
  bool hide_output_text_boundary = true;
  bool disable_tts = false;  // translate the text only, don't speak it
};

// ---- Logins and heartbeats -------------------------------------------------------------------------------

struct PreferencesInternal {
  SpeakerEnrollmentConfig speaker_enrollment;  // the user's voice; for its embedding see speaker_identity.h
};

struct SettingsInternal : Settings {
  std::string se_outbound_parameters;  // which variant of a product's model to use, per direction
  std::string se_inbound_parameters;
  std::string at_outbound_parameters;
  std::string at_inbound_parameters;
  std::string app_config_cdn_url;
  std::string settings_last_updated_at;
  bool is_stream_control_enabled = false;
  bool is_microphone_volume_adjustment_enabled = false;
  bool is_sync_with_selected_microphone = false;
  bool is_speaker_volume_adjustment_enabled = false;
  bool is_sync_with_selected_speaker = false;
  RemoteInferencingSettings remote_inferencing;
};

struct ActivationEventDataInternal : ActivationEventData {
  PreferencesInternal preferences_internal;
  std::optional<LtConfigurationInternal> lt_configuration_internal;  // present with settings.lt_configuration
  std::optional<SdkFeatures> sdk_features;
  SettingsInternal settings_internal;
};

struct HeartbeatEventDataInternal : HeartbeatEventData {
  std::optional<LtConfigurationInternal> lt_configuration_internal;
  std::optional<SdkFeatures> sdk_features;
  SettingsInternal settings_internal;
};

}  // namespace talvo
