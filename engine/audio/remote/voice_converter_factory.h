// Makes the converter for an engine: one that runs on this machine or on the servers.
#pragma once

#include <memory>
#include <string>

#include "audio/converter/voice_converter.h"

namespace talvo {

// The directory and the sample rate matter to the servers' client alone: it logs there, and its sessions run
// at that rate. A local converter takes the place of a remote one that can't be made.
std::unique_ptr<IVoiceConverterBase> GetVoiceConverter(InferenceType type, DeviceType direction,
                                                       const std::string& base_dir,
                                                       std::uint32_t sample_rate);

}  // namespace talvo
