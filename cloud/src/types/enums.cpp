// The names and JSON texts of the enumerations.
#include "types/enums.h"

#include "utils/json/json.h"

namespace talvo_sdk::types::enums {

json::EnumNames json_names(ModelType) {
  using enum ModelType;
  static constexpr json::EnumName names[] = {
      {NoiseCancellation, "NoiseCancellation", "NC"},
      {AccentTranslation, "AccentTranslation", "AT"},
      {SpeechEnhancement, "SpeechEnhancement", "SE"},
      {LanguageTranslation, "LanguageTranslation", "LT"},
      {STT, "STT"},
      {PII, "PII"},
      {EOC, "EOC"},
      {Unknown, "Unknown"},
  };
  return names;
}

json::EnumNames json_names(AuthenticationMechanism) {
  using enum AuthenticationMechanism;
  static constexpr json::EnumName names[] = {
      {UserActivationKey, "UserActivationKey", "UAK"},
      {AutoProvisioning, "AutoProvisioning", "AA"},
      {SingleSignOn, "SingleSignOn", "SSO"},
      {EmailOtp, "EmailOtp", "Email"},
      {Google, "Google"},
      {ApiKey, "ApiKey", "API"},
      {Unknown, "Unknown"},
  };
  return names;
}

json::EnumNames json_names(Environment) {
  using enum Environment;
  static constexpr json::EnumName names[] = {
      {Development, "Development", "dev"},
      {Staging, "Staging", "staging"},
      {UserAcceptanceTesting, "UserAcceptanceTesting", "uat"},
      {Production, "Production", "prod"},
  };
  return names;
}

json::EnumNames json_names(TelemetryEventType) {
  using enum TelemetryEventType;
  static constexpr json::EnumName names[] = {
      {ApplicationStart, "ApplicationStart"},
      {ApplicationExit, "ApplicationExit"},
      {AgentLogin, "AgentLogin"},
      {AgentLogout, "AgentLogout"},
      {SynthesisEvent, "SynthesisEvent"},
      {AudioSessionChanged, "AudioSessionChanged"},
      {ScreenLockEvent, "ScreenLockEvent"},
      {CallTrackEvent, "CallTrackEvent"},
      {ScreenUnlockEvent, "ScreenUnlockEvent"},
      {VoicePersonalisationEvent, "VoicePersonalisationEvent"},
      {CustomEvent, "CustomEvent"},
      {FrameDropsDetected, "FrameDropsDetected"},
      {EndpointStateEvent, "EndpointStateEvent"},
      {EndpointMetricsEvent, "EndpointMetricsEvent"},
      {TranscriptPublish, "TranscriptPublish"},
      {EndpointCallCountersEvent, "EndpointCallCountersEvent"},
      {RawUsageEvent, "RawUsageEvent"},
  };
  return names;
}

json::EnumNames json_names(SdkErrorKind) {
  using enum SdkErrorKind;
  static constexpr json::EnumName names[] = {
      {NoCredentials, "NoCredentials"},
      {UserDisabled, "UserDisabled"},
      {UnAuthorized, "UnAuthorized"},
      {UserNotFound, "UserNotFound"},
      {SessionExists, "SessionExists"},
      {SessionExpired, "SessionExpired"},
      {TokenExpired, "TokenExpired"},
      {InvalidGrant, "InvalidGrant"},
      {AuthenticationFailed, "AuthenticationFailed"},
      {BadRequest, "BadRequest"},
      {AuthenticationMechanismMismatch, "AuthenticationMechanismMismatch"},
      {DomainBlacklisted, "DomainBlacklisted"},
      {InvalidEmail, "InvalidEmail"},
      {EmptyPasscode, "EmptyPasscode"},
      {InvalidPasscode, "InvalidPasscode"},
      {MaxRetriesExceeded, "MaxRetriesExceeded"},
      {PortalUserExists, "PortalUserExists"},
      {UserCreationFailed, "UserCreationFailed"},
      {OnboardingExists, "OnboardingExists"},
      {GroupMigrated, "GroupMigrated"},
      {NotDomainJoined, "NotDomainJoined"},
      {ServerUnreachable, "ServerUnreachable"},
      {UnknownFailure, "UnknownFailure"},
  };
  return names;
}

json::EnumNames json_names(VoiceType) {
  using enum VoiceType;
  static constexpr json::EnumName names[] = {
      {Feminine, "Feminine"}, {Masculine, "Masculine"}, {Unknown, "Unknown"}};
  return names;
}

void read_json(const json::Value& in, VoiceType& voice) {
  const auto number = in.integer<std::int16_t>();
  voice = number == 0 || number == 1 ? static_cast<VoiceType>(number) : VoiceType::Unknown;
}

void write_json(json::Writer& out, VoiceType voice) {
  out.integer(static_cast<int>(voice));
}

}  // namespace talvo_sdk::types::enums
