// The enumerations in the cloud half's records. Each is one byte whose number crosses the bridge, so the
// numbers are fixed. In JSON an enumeration is a text, a VoiceType its number; in the log it is its name.
#pragma once

#include <cstdint>
#include <span>

namespace talvo_sdk::json {
struct EnumName;
class Value;
class Writer;
}  // namespace talvo_sdk::json

namespace talvo_sdk::types::enums {

// The product that a model serves.
enum class ModelType : std::uint8_t {
  NoiseCancellation,
  AccentTranslation,
  SpeechEnhancement,
  LanguageTranslation,
  STT,  // speech to text
  PII,  // hides personal data in transcripts
  EOC,  // recognises the end of a call
  Unknown,
};

// How a user logs in.
enum class AuthenticationMechanism : std::uint8_t {
  UserActivationKey,
  AutoProvisioning,
  SingleSignOn,
  EmailOtp,
  Google,
  ApiKey,
  Unknown,
};

// Which deployment of the services the SDK talks to.
enum class Environment : std::uint8_t { Development, Staging, UserAcceptanceTesting, Production };

// What a telemetry payload tells.
enum class TelemetryEventType : std::uint8_t {
  ApplicationStart,
  ApplicationExit,
  AgentLogin,
  AgentLogout,
  SynthesisEvent,
  AudioSessionChanged,
  ScreenLockEvent,
  CallTrackEvent,
  ScreenUnlockEvent,
  VoicePersonalisationEvent,
  CustomEvent,
  FrameDropsDetected,
  EndpointStateEvent,
  EndpointMetricsEvent,
  TranscriptPublish,
  EndpointCallCountersEvent,
  RawUsageEvent,
};

// Why an operation failed, as the host is told. A success may carry any kind: look at its flag first.
enum class SdkErrorKind : std::uint8_t {
  NoCredentials,
  UserDisabled,
  UnAuthorized,
  UserNotFound,
  SessionExists,
  SessionExpired,
  TokenExpired,
  InvalidGrant,
  AuthenticationFailed,
  BadRequest,
  AuthenticationMechanismMismatch,
  DomainBlacklisted,
  InvalidEmail,
  EmptyPasscode,
  InvalidPasscode,
  MaxRetriesExceeded,
  PortalUserExists,
  UserCreationFailed,
  OnboardingExists,
  GroupMigrated,
  NotDomainJoined,
  ServerUnreachable,
  UnknownFailure,
};

// The synthetic voice that a user speaks with.
enum class VoiceType : std::uint8_t { Feminine, Masculine, Unknown };

std::span<const json::EnumName> json_names(ModelType);
std::span<const json::EnumName> json_names(AuthenticationMechanism);
std::span<const json::EnumName> json_names(Environment);
std::span<const json::EnumName> json_names(TelemetryEventType);
std::span<const json::EnumName> json_names(SdkErrorKind);
std::span<const json::EnumName> json_names(VoiceType);

// Numbers that this version doesn't know are read as Unknown.
void read_json(const json::Value& in, VoiceType& voice);
void write_json(json::Writer& out, VoiceType voice);

}  // namespace talvo_sdk::types::enums
