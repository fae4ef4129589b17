// Which converter an engine gets.
#include "audio/remote/voice_converter_factory.h"

#include <gtest/gtest.h>

#include "support/memory_shortage.h"

namespace talvo {
namespace {

std::unique_ptr<IVoiceConverterBase> Remote() {
  return GetVoiceConverter(InferenceType::Remote, DeviceType::Speaker, "", 0);
}

TEST(VoiceConverterFactory, FallsBackToALocalConverter) {
  EXPECT_EQ(Remote()->GetConverterType(), InferenceType::Remote);
  EXPECT_EQ(Remote()->GetInputFrequency(), 48000);
  const support::MemoryShortage shortage(0, 1);  // nothing else keeps a remote converter from being made
  EXPECT_EQ(Remote()->GetConverterType(), InferenceType::Local);
}

}  // namespace
}  // namespace talvo
