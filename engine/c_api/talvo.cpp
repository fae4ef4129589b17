// The C interface: each function translates to the C++ interface and back.
#include "c_api/talvo_c.h"

#include <exception>
#include <new>
#include <type_traits>
#include <utility>

#include "c_api/handles.h"
#include "c_api/processor.h"
#include "c_api/records.h"
#include "c_api/requests.h"
#include "common/log.h"

namespace talvo::c_api {
namespace {

// Never destroyed: a host may call until the very end of the process.
auto& sdks = *new Handles<talvo_sdk_handle, SdkImpl>;
auto& processors = *new Handles<talvo_processor, Processor>;

// An exception becomes a status.
template <typename Body>
int Try(const Body& body) noexcept {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return TALVO_OUT_OF_MEMORY;
  } catch (const std::exception& error) {
    Log().error("The C interface failed: {}", error.what());
  } catch (...) {
    Log().error("The C interface failed");
  }
  return TALVO_INTERNAL_ERROR;
}

template <typename... Arguments>
bool AllGiven(const Arguments&... arguments) {
  return (... && (!std::is_pointer_v<Arguments> || arguments != Arguments()));
}

// The same for a function with a result, which is null until there is one.
template <typename Result, typename... Arguments>
bool AllGivenFor(Result** result, const Arguments&... arguments) {
  if (result) *result = nullptr;
  return result && AllGiven(arguments...);
}

template <typename Body>
int WithSdk(const talvo_sdk_handle* handle, const Body& body) noexcept {
  return Try([&] { return sdks.Use(handle, body); });
}

// An operation without a result.
template <typename... Parameters, typename... Arguments>
int Call(const talvo_sdk_handle* handle, void (ITalvoSdk::*operation)(Parameters...),
         Arguments... arguments) {
  if (!AllGiven(arguments...)) return TALVO_INVALID_ARGUMENT;
  return WithSdk(handle, [&](ITalvoSdk& sdk) {
    (sdk.*operation)(arguments...);
    return TALVO_OK;
  });
}

// An operation whose result the host gets in its C form.
template <typename Record, typename Result, typename... Parameters, typename... Arguments>
int Call(const talvo_sdk_handle* handle, Record** result, Result (ITalvoSdk::*operation)(Parameters...),
         Arguments... arguments) {
  if (!AllGivenFor(result, arguments...)) return TALVO_INVALID_ARGUMENT;
  return WithSdk(handle, [&](ITalvoSdk& sdk) {
    *result = MakeRecord((sdk.*operation)(arguments...)).release();
    return TALVO_OK;
  });
}

int ToStatus(ProcessorRefusal refusal) {
  switch (refusal) {
    case ProcessorRefusal::kNone:
      return TALVO_OK;
    case ProcessorRefusal::kNotActivated:
      return TALVO_NOT_ACTIVATED;
    case ProcessorRefusal::kInvalidAttributes:
      return TALVO_INVALID_ARGUMENT;
    case ProcessorRefusal::kNotEntitled:
      return TALVO_NOT_ENTITLED;
    case ProcessorRefusal::kFailed:
      break;
  }
  return TALVO_INTERNAL_ERROR;
}

}  // namespace
}  // namespace talvo::c_api

using namespace talvo;
using namespace talvo::c_api;

const char* talvo_status_message(int status) {
  switch (status) {
    case TALVO_OK:
      return "OK";
    case TALVO_INVALID_ARGUMENT:
      return "invalid argument";
    case TALVO_NOT_ACTIVATED:
      return "SDK not activated";
    case TALVO_NOT_ENTITLED:
      return "model not entitled";
    case TALVO_OUT_OF_MEMORY:
      return "out of memory";
    case TALVO_INTERNAL_ERROR:
      return "internal error";
    default:
      return "unknown status";
  }
}

// ---- Records ---------------------------------------------------------------------------------------------

talvo_init_params talvo_init_params_default() {
  return DefaultOf(InitParams());
}

talvo_processor_attributes talvo_processor_attributes_default() {
  return DefaultOf(ProcessorAttributes());
}

talvo_synthesis_params talvo_synthesis_params_default() {
  return DefaultOf(SynthesisParams());
}

void talvo_string_free(char* string) {
  FreeRecord()(string);
}

void talvo_audio_device_list_free(talvo_audio_device_list* devices) {
  FreeRecord()(devices);
}

void talvo_model_version_list_free(talvo_model_version_list* versions) {
  FreeRecord()(versions);
}

void talvo_sdk_result_free(talvo_sdk_result* result) {
  FreeRecord()(result);
}

void talvo_activation_event_data_free(talvo_activation_event_data* login) {
  FreeRecord()(login);
}

void talvo_feedback_event_data_free(talvo_feedback_event_data* feedback) {
  FreeRecord()(feedback);
}

// ---- The SDK ---------------------------------------------------------------------------------------------

int talvo_sdk_create(const talvo_init_params* params, talvo_sdk_handle** sdk) {
  if (!AllGivenFor(sdk, params)) return TALVO_INVALID_ARGUMENT;
  return Try([&] {
    *sdk = sdks.Add(SdkImpl::Create(FromC(*params)));
    return TALVO_OK;
  });
}

int talvo_sdk_destroy(talvo_sdk_handle* sdk) {
  return sdks.Remove(sdk);
}

int talvo_sdk_get_version(talvo_sdk_handle* sdk, char** version) {
  return Call(sdk, version, &ITalvoSdk::GetVersion);
}

int talvo_sdk_get_audio_devices(talvo_sdk_handle* sdk, talvo_audio_device_list** devices) {
  return Call(sdk, devices, &ITalvoSdk::GetAudioDevices);
}

int talvo_sdk_get_model_versions(talvo_sdk_handle* sdk, talvo_model_version_list** versions) {
  return Call(sdk, versions, &ITalvoSdk::GetModelVersions);
}

int talvo_sdk_cached_activate_user(talvo_sdk_handle* sdk, talvo_activation_event_data** login) {
  return Call(sdk, login, &ITalvoSdk::CachedActivateUser);
}

int talvo_sdk_cached_activate_user_async(talvo_sdk_handle* sdk) {
  return Call(sdk, &ITalvoSdk::CachedActivateUserAsync);
}

int talvo_sdk_activate_user(talvo_sdk_handle* sdk, const char* group_id, const char* user_id, bool force,
                            talvo_activation_event_data** login) {
  return Call(sdk, login, &ITalvoSdk::ActivateUser, group_id, user_id, force);
}

int talvo_sdk_activate_user_async(talvo_sdk_handle* sdk, const char* group_id, const char* user_id,
                                  bool force) {
  return Call(sdk, &ITalvoSdk::ActivateUserAsync, group_id, user_id, force);
}

int talvo_sdk_activate_api_key(talvo_sdk_handle* sdk, const char* api_key, talvo_sdk_result** login) {
  return Call(sdk, login, &ITalvoSdk::ActivateApiKey, api_key);
}

int talvo_sdk_deactivate_user(talvo_sdk_handle* sdk, talvo_sdk_result** logout) {
  return Call(sdk, logout, &ITalvoSdk::DeactivateUser);
}

int talvo_sdk_deactivate_user_async(talvo_sdk_handle* sdk) {
  return Call(sdk, &ITalvoSdk::DeactivateUserAsync);
}

int talvo_sdk_submit_feedback(talvo_sdk_handle* sdk, bool satisfied, const char* description,
                              talvo_feedback_event_data** feedback) {
  return Call(sdk, feedback, &ITalvoSdk::SubmitFeedback, satisfied, description);
}

int talvo_sdk_submit_feedback_async(talvo_sdk_handle* sdk, bool satisfied, const char* description) {
  return Call(sdk, &ITalvoSdk::SubmitFeedbackAsync, satisfied, description);
}

int talvo_sdk_synthesis(talvo_sdk_handle* sdk, const talvo_synthesis_params* params) {
  if (!params) return TALVO_INVALID_ARGUMENT;
  return WithSdk(sdk, [&](ITalvoSdk& found) {
    found.Synthesis(FromC(*params));
    return TALVO_OK;
  });
}

int talvo_sdk_start_speaker_enrollment(talvo_sdk_handle* sdk, const char* device_id,
                                       talvo_voice_personalisation_type type, talvo_sdk_result** started) {
  return Call(sdk, started, &ITalvoSdk::StartSpeakerEnrollment, device_id,
              static_cast<VoicePersonalisationType>(type));
}

int talvo_sdk_stop_speaker_enrollment(talvo_sdk_handle* sdk, talvo_voice_personalisation_type type) {
  return Call(sdk, &ITalvoSdk::StopSpeakerEnrollment, static_cast<VoicePersonalisationType>(type));
}

// ---- Audio processors ------------------------------------------------------------------------------------

int talvo_sdk_create_audio_processor(talvo_sdk_handle* sdk, const talvo_processor_attributes* attributes,
                                     talvo_processor** processor) {
  if (!AllGivenFor(processor, attributes)) return TALVO_INVALID_ARGUMENT;
  return WithSdk(sdk, [&](SdkImpl& found) {
    ProcessorRefusal refusal;
    if (auto created = Processor::Create(found, FromC(*attributes), refusal))
      *processor = processors.Add(std::move(created));
    return ToStatus(refusal);
  });
}

int talvo_processor_process_frame(talvo_processor* processor, const talvo_audio_frame* frame,
                                  talvo_audio_frame* converted) {
  if (!converted) return TALVO_INVALID_ARGUMENT;
  const talvo_audio_frame spoken = frame ? *frame : talvo_audio_frame();  // both may be the same
  *converted = {};
  if (!frame) return TALVO_INVALID_ARGUMENT;
  return Try([&] {
    return processors.Use(processor, [&](Processor& found) {
      const AudioFrame result = found.ProcessFrame({spoken.samples, spoken.frame_count});
      *converted = {result.samples, result.frame_count};
      return TALVO_OK;
    });
  });
}

int talvo_processor_destroy(talvo_processor* processor) {
  return processors.Remove(processor);
}
