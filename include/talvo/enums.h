// The SDK's enumerations. Their numbers never change; the C interface and the Python module use the same.
//
// GetEnumName() gives the text of a value, also of a number that stands for none:
//
//   std::cout << talvo::GetEnumName(talvo::DeviceType::Speaker);  // Speaker
#pragma once

#include "talvo/enum_names.h"

namespace talvo {

// Which of the vendor's services the SDK talks to.
enum class EnvironmentType { dev = 0, staging = 1, uat = 2, prod = 3 };

template <>
inline constexpr EnumNames kEnumNames<EnvironmentType>{{"dev", "staging", "uat", "prod"}, "prod"};

// A product, and the kind of model that it runs on.
enum class ModelType {
  NoiseCancellation = 0,
  AccentTranslation = 1,
  SpeechEnhancement = 2,
  LanguageTranslation = 3,
  STT = 4,  // speech to text
  PII = 5,  // finds personal data in transcripts
  EOC = 6,  // recognises the end of a call
  Unknown = 7,
};

template <>
inline constexpr EnumNames kEnumNames<ModelType>{
    {"NoiseCancellation", "AccentTranslation", "SpeechEnhancement", "LanguageTranslation", "STT", "PII",
     "EOC"},
    "Unknown"};

inline constexpr EnumNames kModelTypeShortNames{{"NC", "AT", "SE", "LT", "STT", "PII", "EOC"}, "Unknown"};

constexpr std::string_view GetShortName(ModelType type) {
  return kModelTypeShortNames.Of(type);
}

// A direction of the call.
enum class DeviceType {
  Microphone = 0,  // the agent's voice, going out
  Speaker = 1,     // the other side's voice, coming in
};

template <>
inline constexpr EnumNames kEnumNames<DeviceType>{{"Microphone", "Speaker"}, "Invalid"};

// The connection to the servers that convert a direction's sound, where that isn't done on this machine.
enum class PipelineState {
  UNKNOWN = 0,
  TRYING = 1,       // connecting
  RUNNING = 2,      // connected and converting
  NOT_RUNNING = 3,  // refused or disconnected
};

template <>
inline constexpr EnumNames kEnumNames<PipelineState>{{"INVALID", "TRYING", "RUNNING", "NOT_RUNNING"},
                                                     "INVALID"};

enum class TranscriptType {
  TRANSLATION = 0,    // what was said, in the other language
  TRANSCRIPTION = 1,  // what was said
};

// Why an operation failed.
enum class SdkErrorType {
  NO_CREDENTIALS = 0,
  USER_DISABLED = 1,
  UNAUTHORIZED = 2,
  USER_NOT_FOUND = 3,
  SESSION_EXISTS = 4,
  SESSION_EXPIRED = 5,
  TOKEN_EXPIRED = 6,
  INVALID_GRANT = 7,
  AUTHENTICATION_FAILED = 8,
  BAD_REQUEST = 9,
  AUTHENTICATION_MECHANISM_MISMATCH = 10,
  DOMAIN_BLACKLISTED = 11,
  INVALID_EMAIL = 12,
  EMPTY_PASSCODE = 13,
  INVALID_PASSCODE = 14,
  MAX_RETRIES_EXCEEDED = 15,
  PORTAL_USER_EXISTS = 16,
  USER_CREATION_FAILED = 17,
  ONBOARDING_EXISTS = 18,
  GROUP_MIGRATED = 19,
  NOT_DOMAIN_JOINED = 20,
  SERVER_UNREACHABLE = 21,
  UNKNOWN_FAILURE = 22,
};

// How a user logs in.
enum class AuthenticationMechanism {
  UserActivationKey = 0,
  AutoProvisioning = 1,
  SingleSignOn = 2,
  EmailOtp = 3,
  Google = 4,
  ApiKey = 5,
  Unknown = 6,
};

template <>
inline constexpr EnumNames kEnumNames<AuthenticationMechanism>{
    {"UserActivationKey", "AutoProvisioning", "SingleSignOn", "EmailOtp", "Google", "ApiKey"}, "Unknown"};

// What keeps the operating system's user accounts.
enum class UserProfileType {
  AzureActiveDirectory = 0,
  ActiveDirectory = 1,
  LocalOrWorkgroup = 2,
  Ldap = 3,
  Unknown = 4,
};

template <>
inline constexpr EnumNames kEnumNames<UserProfileType>{
    {"AzureActiveDirectory", "ActiveDirectory", "LocalOrWorkgroup", "Ldap"}, "Unknown"};

// Why the conversion of a direction was switched on or off.
enum class SynthesisContext {
  User = 0,
  UserPreference = 1,
  Admin = 2,
  Application = 3,
  Cache = 4,
  Deactivation = 5,
  None = 6,
};

template <>
inline constexpr EnumNames kEnumNames<SynthesisContext>{
    {"User", "UserPreference", "Admin", "Application", "Cache", "Deactivation", "None"}, "???"};

inline constexpr EnumNames kSynthesisContextDescriptions{
    {"Set by User", "Toggled based on the user's preference", "Set by Admin", "Toggled due to application",
     "Toggled from cache", "User deactivated", "None"},
    "???"};

// The context as a sentence for people.
constexpr std::string_view GetDescription(SynthesisContext context) {
  return kSynthesisContextDescriptions.Of(context);
}

// The voice that accent translation speaks with.
enum class VoiceType { Feminine = 0, Masculine = 1, Unknown = 2 };

template <>
inline constexpr EnumNames kEnumNames<VoiceType>{{"Feminine", "Masculine"}, "Unknown"};

// What started a speaker's enrolment.
enum class VoicePersonalisationType { Manual = 0, Auto = 1 };

template <>
inline constexpr EnumNames kEnumNames<VoicePersonalisationType>{{"Manual", "Auto"}, "Unknown"};

}  // namespace talvo
