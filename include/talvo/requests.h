// What a host hands over with its requests.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "talvo/enums.h"
#include "talvo/processor.h"

namespace talvo {

// The end of a login that the host ran in a browser with an identity provider.
struct OAuth2Config {
  AuthenticationMechanism mechanism = AuthenticationMechanism::Unknown;
  std::string code;
  std::string code_verifier;
  std::string audience;
  std::string redirect_uri;
};

// Filled in by a user after the first login.
struct OnboardingForm {
  std::string first_name;
  std::string last_name;
  std::string organization_name;
  std::string designation;
  std::string headcount_range;  // such as 11-50
  std::vector<std::string> industry;
  std::vector<std::string> interested_features;
};

// The result of a speaker's enrolment, as the account service keeps it.
struct SpeakerEnrollmentConfig {
  std::string enabled_at;
  std::string speaker_embedding;
  std::string speaker_embedding_model_version;
};

// One changed preference of the user.
struct PreferenceUpdate {
  std::string key;
  std::variant<bool, int, std::string, SpeakerEnrollmentConfig> value;
  std::string reason;
  std::string updated_by;  // "User", or who else changed it
};

// Switches the conversion of one direction of the SDK's own devices on or off.
struct SynthesisParams {
  bool enable = false;
  ModelType model = ModelType::NoiseCancellation;
  std::string device;  // name of the direction's audio device; empty for none
  VoiceType gender = VoiceType::Masculine;
  SynthesisContext context = SynthesisContext::None;
  std::string reason;
  bool is_mic = true;
  std::optional<LanguageTranslationConfig> lt_config;
};

}  // namespace talvo
