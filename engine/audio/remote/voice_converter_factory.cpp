// The one place that knows every kind of converter.
#include "audio/remote/voice_converter_factory.h"

#include "audio/converter/voice_converter_local.h"
#include "audio/remote/voice_converter_remote.h"

namespace talvo {

std::unique_ptr<IVoiceConverterBase> GetVoiceConverter(InferenceType type, DeviceType direction,
                                                       const std::string& base_dir,
                                                       std::uint32_t sample_rate) {
  if (type == InferenceType::Remote)
    return std::make_unique<VoiceConverterRemote>(direction, base_dir, sample_rate);
  return std::make_unique<VoiceConverterLocal>(direction);
}

}  // namespace talvo
