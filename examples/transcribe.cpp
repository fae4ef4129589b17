// Transcribes a call and takes personal data out of the transcript, as a softphone would: logs in with an API
// key and pushes the sound through a processor, one frame at a time.
//
//   transcribe STORAGE MODELS call.f32
//
// STORAGE is a folder for the SDK's data, MODELS the one with the model files. The key is taken from the
// environment variable TALVO_API_KEY. The samples are mono 32-bit floats at 16 kHz.
#include <array>
#include <chrono>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>

#include "talvo/sdk.h"

namespace {

constexpr unsigned kRate = 16000;
constexpr std::chrono::milliseconds kFrameTime(10);
using Frame = std::array<float, kRate / 100>;

void Print(talvo::TextFrame&& frame) {
  for (const talvo::TranscriptSegment& segment : frame.transcript_data_.complete) {
    std::cout << segment.start << " to " << segment.end << "\n  heard:    " << segment.text
              << "\n  redacted: " << segment.redacted_text << std::endl;
  }
}

std::unique_ptr<talvo::IAudioProcessor> CreateTranscription(talvo::ITalvoSdk& sdk) {
  talvo::ProcessorAttributes attributes;
  attributes.audio_attributes.sampling_rate = kRate;
  attributes.audio_attributes.channels = 1;
  attributes.audio_attributes.model_name = "stt";
  attributes.asr_attributes = talvo::ASRAttributes{.redaction = true, .callback_ = Print};
  return sdk.CreateAudioProcessor(attributes);
}

// A call has a steady pace, and the SDK counts on it. Here a clock takes the microphone's place.
void Push(talvo::IAudioProcessor& processor, std::istream& microphone) {
  for (auto next = std::chrono::steady_clock::now();; std::this_thread::sleep_until(next += kFrameTime)) {
    Frame frame{};
    if (microphone.read(reinterpret_cast<char*>(frame.data()), sizeof(frame)).gcount() == 0) return;
    processor.ProcessFrame({frame.data(), frame.size()});
  }
}

int Fail(const std::string& what, const std::string& why) {
  std::cerr << "transcribe: " << what << ": " << why << std::endl;
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  const char* key = std::getenv("TALVO_API_KEY");
  if (argc != 4 || key == nullptr) return Fail("usage", "TALVO_API_KEY=... transcribe STORAGE MODELS IN");
  std::ifstream microphone(argv[3], std::ios::binary);
  if (!microphone) return Fail("can't open", argv[3]);

  talvo::InitParams params;
  params.storage_dir = argv[1];
  params.models_dir = argv[2];
  try {
    const std::shared_ptr<talvo::ITalvoSdk> sdk = talvo::CreateTalvoSdk(params);
    if (const talvo::SdkResult login = sdk->ActivateApiKey(key); !login.success)
      return Fail("the login failed", login.message);
    std::unique_ptr<talvo::IAudioProcessor> processor = CreateTranscription(*sdk);
    if (!processor) return Fail("no processor", "see the log in " + params.storage_dir + "/logs");
    Push(*processor, microphone);
    processor.reset();  // ends the call, and delivers the turns that were held for their context
  } catch (const std::exception& error) {
    return Fail("the SDK can't start", error.what());
  }
}
