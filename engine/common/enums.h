// Enumerations that only the engine knows, and readers for the texts of the public ones (talvo/enums.h).
#pragma once

#include <string_view>

#include "talvo/enums.h"

namespace talvo {

// ---- Models ----------------------------------------------------------------------------------------------

// Where a model runs.
enum class InferenceType { Local = 0, Remote = 1 };

// A name's place in the list is the number of its value, and the text after the list serves for
// numbers outside it. A new enumerator needs its name at the matching place.
template <>
inline constexpr EnumNames kEnumNames<InferenceType>{{"Local", "Remote"}, "Unknown"};

// The accents that a model translates from and to.
enum class ModelAccent { BASE = 0, AFRME = 1, LATAM = 2, US = 3, UK = 4 };

// A number outside the list reads "BASE" as well, so this text alone doesn't prove that the value
// was 0.
template <>
inline constexpr EnumNames kEnumNames<ModelAccent>{{"BASE", "AFRME", "LATAM", "US", "UK"}, "BASE"};

// The library that a model file was made for.
enum class Provider {
  ONNX = 0,
  OV = 1,  // OpenVINO
};

// OV has no place in the list: its number 1 lies past the end and gets the fallback, as does any
// other stray number, such as 5. A third library would need "OV" moved into the list first.
template <>
inline constexpr EnumNames kEnumNames<Provider>{{"ONNX"}, "OV"};

// What a speech-enhancement model keeps of the sound.
enum class ModelRange {
  Standard = 0,
  StandardRingtonePassthrough = 1,
  VoiceIsolationGeneral = 2,
  VoiceIsolationNearField = 3,
};

// Strays read like value 0 here too: 4 gives "Standard".
template <>
inline constexpr EnumNames kEnumNames<ModelRange>{
    {"Standard", "StandardRingtonePassthrough", "VoiceIsolationGeneral", "VoiceIsolationNearField"},
    "Standard"};

// ---- Sound -----------------------------------------------------------------------------------------------

enum class AudioDeviceState { Inactive = 0, Active = 1, Expired = 2 };

// Expired is 2, just past the list, and gets its text from the fallback, which it shares with
// stray numbers such as 3.
template <>
inline constexpr EnumNames kEnumNames<AudioDeviceState>{{"Inactive", "Active"}, "Expired"};

enum class AudioStreamState { Stopped = 0, Running = 1, Paused = 2 };

template <>
inline constexpr EnumNames kEnumNames<AudioStreamState>{{"Stopped", "Running", "Paused"}, ""};

enum class AudioStreamError {
  NoError = 0,
  StreamAlreadyRunning = 1,
  DeviceNotFound = 2,
  DeviceDisconnected = 3,
  DeviceSampleRateChanged = 4,
  UnknownError = 5,
};

// The order must follow the enumerators above, since nothing but its place ties a name to its
// number.
template <>
inline constexpr EnumNames kEnumNames<AudioStreamError>{
    {"NoError", "StreamAlreadyRunning", "DeviceNotFound", "DeviceDisconnected", "DeviceSampleRateChanged",
     "UnknownError"},
    ""};

// What a stream reads from or writes to.
enum class AudioElementType {
  // Sources have even numbers, and the sink of the same kind has the next odd one.
  PortAudioSource = 0,
  PortAudioSink = 1,
  RtAudioSource = 2,
  RtAudioSink = 3,
  FifoSource = 4,
  FifoSink = 5,
  RawAudioSource = 6,
  RawAudioSink = 7,
};

template <>
inline constexpr EnumNames kEnumNames<AudioElementType>{
    {"PortAudioSource", "PortAudioSink", "RtAudioSource", "RtAudioSink", "FifoSource", "FifoSink",
     "RawAudioSource", "RawAudioSink"},
    ""};

// ---- Echo cancellation -----------------------------------------------------------------------------------

enum class AecAlgorithm { None = 0, AEC3 = 3 };

// Numbers 1 and 2 have no enumerator, but their places must be filled to keep "AEC3" at place 3.
// Without the fillers it would stand at 1, and AEC3 itself would read "Unknown".
template <>
inline constexpr EnumNames kEnumNames<AecAlgorithm>{{"None (passthrough)", "Unknown", "Unknown", "AEC3"},
                                                    "Unknown"};

enum class AecLevel { Aggressive = 0, Balanced = 1, Conversational = 2 };

template <>
inline constexpr EnumNames kEnumNames<AecLevel>{{"Aggressive", "Balanced", "Conversational"}, "Unknown"};

// ---- Texts from outside ----------------------------------------------------------------------------------

constexpr ModelType ParseProductType(std::string_view text) {
  // The text must match exactly, with the same case and no spaces around it; anything else becomes
  // Unknown instead of an error, so callers have to handle that value.
  return ParseEnumName(text, ModelType::Unknown);
}

constexpr AuthenticationMechanism ParseAuthenticationMechanism(std::string_view text) {
  return ParseEnumName(text, AuthenticationMechanism::Unknown);
}

constexpr UserProfileType ParseUserProfileType(std::string_view text) {
  // "Ldap" is read, "LDAP" is not.
  return ParseEnumName(text, UserProfileType::Unknown);
}

}  // namespace talvo
