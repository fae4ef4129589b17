// Decides whether a host gets the audio processor that it asks for, and what that processor is.
#pragma once

#include <stdexcept>
#include <string>

#include "audio/frames/audio_processor_attributes.h"
#include "facade/cloud_sdk_wrapper.h"
#include "facade/user_session.h"
#include "talvo/processor.h"

namespace talvo {

enum class ProcessorRefusal {
  kNone,
  kNotActivated,
  kInvalidAttributes,
  kNotEntitled,
  kFailed,  // the processor couldn't be made, for want of a model file or of the account service for instance
};

struct ProcessorRefused : std::runtime_error {
  ProcessorRefused(ProcessorRefusal reason, const std::string& text)
      : std::runtime_error(text), reason(reason) {}

  ProcessorRefusal reason;
};

// Asks the current account service whether the user may have the model; a user of the older one may have
// those of the login's product. Throws ProcessorRefused when not.
AudioProcessorAttributes CheckProcessorRequest(const ProcessorAttributes& request, const UserSession& user,
                                               const cloud_interop::CloudSdkWrapper& cloud);

}  // namespace talvo
