// The enumerations of the module. Each is a Python IntEnum with the SDK's own numbers.
#include "talvo/enums.h"

#include "definitions.h"

namespace nb = nanobind;

namespace talvo::python {

// Names are tied to the SDK's enumerators and not to literal numbers, so a renumbering in its
// header needs no change here. A new enumerator does need a line: nanobind can't hand Python a
// value that has no entry.
void DefineEnums(nb::module_& module) {
  // The members are reached through the type, as TranscriptType.TRANSLATION, since nothing exports
  // them to the module itself.
  nb::enum_<TranscriptType>(module, "TranscriptType", nb::is_arithmetic(),
                            "Kind of transcript carried by a TextFrame.")
      .value("TRANSLATION", TranscriptType::TRANSLATION)
      .value("TRANSCRIPTION", TranscriptType::TRANSCRIPTION);

  // These values reach Python as the argument of a callback, on a thread of the SDK. One without
  // an entry would fail to convert inside GilSafeCallable::Call, so the callable wouldn't run and
  // the error would go to the hook for unraisable exceptions.
  nb::enum_<PipelineState>(
      module, "PipelineState", nb::is_arithmetic(),
      "Remote-inference pipeline state, delivered to AudioAttributes.audio_pipeline_state_notify. Wait for "
      "RUNNING before feeding frames on the remote (cloud) path.")
      .value("UNKNOWN", PipelineState::UNKNOWN, "Pipeline is in an unknown state.")
      .value("TRYING", PipelineState::TRYING, "Establishing the connection with the remote inference server.")
      .value("RUNNING", PipelineState::RUNNING, "Pipeline is actively running and processing audio.")
      .value("NOT_RUNNING", PipelineState::NOT_RUNNING, "Pipeline is not running or has disconnected.");

  // An error type alone doesn't mean that something failed, since SdkResult has this field in a
  // success too: the fake SDK answers the key "good" with success and UNAUTHORIZED together.
  // Callers look at success first.
  nb::enum_<SdkErrorType>(module, "SdkErrorType", nb::is_arithmetic(),
                          "Failure category carried by SdkResult.error_type.")
      .value("NO_CREDENTIALS", SdkErrorType::NO_CREDENTIALS)
      .value("USER_DISABLED", SdkErrorType::USER_DISABLED)
      .value("UNAUTHORIZED", SdkErrorType::UNAUTHORIZED)
      .value("USER_NOT_FOUND", SdkErrorType::USER_NOT_FOUND)
      .value("SESSION_EXISTS", SdkErrorType::SESSION_EXISTS)
      .value("SESSION_EXPIRED", SdkErrorType::SESSION_EXPIRED)
      .value("TOKEN_EXPIRED", SdkErrorType::TOKEN_EXPIRED)
      .value("INVALID_GRANT", SdkErrorType::INVALID_GRANT)
      .value("AUTHENTICATION_FAILED", SdkErrorType::AUTHENTICATION_FAILED)
      .value("BAD_REQUEST", SdkErrorType::BAD_REQUEST)
      .value("AUTHENTICATION_MECHANISM_MISMATCH", SdkErrorType::AUTHENTICATION_MECHANISM_MISMATCH)
      .value("DOMAIN_BLACKLISTED", SdkErrorType::DOMAIN_BLACKLISTED)
      .value("INVALID_EMAIL", SdkErrorType::INVALID_EMAIL)
      .value("EMPTY_PASSCODE", SdkErrorType::EMPTY_PASSCODE)
      .value("INVALID_PASSCODE", SdkErrorType::INVALID_PASSCODE)
      .value("MAX_RETRIES_EXCEEDED", SdkErrorType::MAX_RETRIES_EXCEEDED)
      .value("PORTAL_USER_EXISTS", SdkErrorType::PORTAL_USER_EXISTS)
      .value("USER_CREATION_FAILED", SdkErrorType::USER_CREATION_FAILED)
      .value("ONBOARDING_EXISTS", SdkErrorType::ONBOARDING_EXISTS)
      .value("GROUP_MIGRATED", SdkErrorType::GROUP_MIGRATED)
      .value("NOT_DOMAIN_JOINED", SdkErrorType::NOT_DOMAIN_JOINED)
      .value("SERVER_UNREACHABLE", SdkErrorType::SERVER_UNREACHABLE)
      .value("UNKNOWN_FAILURE", SdkErrorType::UNKNOWN_FAILURE);
}

}  // namespace talvo::python
