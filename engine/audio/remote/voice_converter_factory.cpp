// The one place that knows every kind of converter.
#include "audio/remote/voice_converter_factory.h"

#include "audio/converter/voice_converter_local.h"
#include "audio/remote/voice_converter_remote.h"
#include "common/log.h"

namespace talvo {

// Chooses the converter by type and falls back to a local one when constructing the remote one
// throws. The remote constructor neither starts the client library nor opens a session, so the
// fallback doesn't cover a library that won't start or a session that is refused. Those show
// later, when LoadUnifiedModel throws or the converter reports a failure, and the caller then
// still has the remote converter.
std::unique_ptr<IVoiceConverterBase> GetVoiceConverter(InferenceType type, DeviceType direction,
                                                       const std::string& base_dir,
                                                       std::uint32_t sample_rate) {
  const std::string_view device = GetEnumName(direction);
  if (type != InferenceType::Remote) {
    Log().info("GetVoiceConverter: Using Local Threaded Inference Voice Converter for {} device", device);
    return std::make_unique<VoiceConverterLocal>(direction);
  }
  Log().info("GetVoiceConverter: Attempting to create Remote Inference Voice Converter for {} device",
             device);
  try {
    auto remote = std::make_unique<VoiceConverterRemote>(direction, base_dir, sample_rate);
    Log().info("GetVoiceConverter: VoiceConverterRemote created successfully, using Remote Inference");
    return remote;
  } catch (const std::exception& error) {
    Log().warn(
        "GetVoiceConverter: Failed to create VoiceConverterRemote ({}), falling back to Local Inference",
        error.what());
    return std::make_unique<VoiceConverterLocal>(direction);
  }
}

}  // namespace talvo
