// Removes the noise from speech, as a softphone would: logs in with an API key and pushes the sound through a
// processor, one frame at a time.
//
//   convert STORAGE MODELS before.f32 after.f32
//
// STORAGE is a folder for the SDK's data, MODELS the one with the model files. The key is taken from the
// environment variable TALVO_API_KEY. The samples are mono 32-bit floats at 16 kHz. It prints a # for each
// second, and on standard error what the SDK says of the models that the user's group has chosen.
#include <algorithm>
#include <array>
#include <chrono>
#include <cstdlib>
#include <exception>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "talvo/sdk.h"

namespace {

constexpr unsigned kRate = 16000;
constexpr std::chrono::milliseconds kFrameTime(10);
constexpr int kSilentFrames = 100;  // at most, after the last input
using Frame = std::array<float, kRate / 100>;

// The processor below doesn't follow the group's choice: it runs the newest file in MODELS. A model that has
// to be downloaded is told twice: not ready, and later ready.
void PrintModels(const std::vector<talvo::ModelReadyStatus>& models) {
  for (const talvo::ModelReadyStatus& model : models) {
    std::cerr << "chosen by the group: " << talvo::GetEnumName(model.model_type) << ' ' << model.model_version
              << (model.is_outbound ? " for the microphone: " : " for the speaker: ")
              << (model.is_ready ? "ready" : "not ready") << std::endl;
  }
}

std::unique_ptr<talvo::IAudioProcessor> CreateNoiseCancellation(talvo::ITalvoSdk& sdk) {
  talvo::ProcessorAttributes attributes;
  attributes.audio_attributes.sampling_rate = kRate;
  attributes.audio_attributes.channels = 1;
  attributes.audio_attributes.model_name = "nc";
  attributes.audio_attributes.cloud_inferencing = false;  // on this machine
  return sdk.CreateAudioProcessor(attributes);
}

// A call has a steady pace, and the SDK counts on it. Here a clock takes the microphone's place. After the
// last input silence brings out the rest.
void Convert(talvo::IAudioProcessor& processor, std::istream& microphone, std::ostream& line) {
  auto next = std::chrono::steady_clock::now();
  std::size_t awaited = 0;  // samples
  for (int count = 1, silent = 0; silent == 0 || (awaited > 0 && silent < kSilentFrames); ++count) {
    Frame frame{};
    microphone.read(reinterpret_cast<char*>(frame.data()), sizeof(frame));
    awaited += static_cast<std::size_t>(microphone.gcount()) / sizeof(float);
    if (microphone.gcount() == 0) ++silent;
    const talvo::AudioFrame converted = processor.ProcessFrame({frame.data(), frame.size()});
    awaited -= std::min(awaited, converted.frame_count);
    line.write(reinterpret_cast<const char*>(converted.samples),
               static_cast<std::streamsize>(converted.frame_count * sizeof(float)));
    if (count % 100 == 0 && silent == 0) std::cout << '#' << std::flush;
    std::this_thread::sleep_until(next += kFrameTime);
  }
  std::cout << std::endl;
}

int Fail(const std::string& what, const std::string& why) {
  std::cerr << "convert: " << what << ": " << why << std::endl;
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  const char* key = std::getenv("TALVO_API_KEY");
  if (argc != 5 || key == nullptr) return Fail("usage", "TALVO_API_KEY=... convert STORAGE MODELS IN OUT");
  std::ifstream microphone(argv[3], std::ios::binary);
  std::ofstream line(argv[4], std::ios::binary);
  if (!microphone || !line) return Fail("can't open", microphone ? argv[4] : argv[3]);

  talvo::InitParams params;
  params.storage_dir = argv[1];
  params.models_dir = argv[2];
  params.events.model_ready_notify = PrintModels;
  try {
    const std::shared_ptr<talvo::ITalvoSdk> sdk = talvo::CreateTalvoSdk(params);
    if (const talvo::SdkResult login = sdk->ActivateApiKey(key); !login.success)
      return Fail("the login failed", login.message);
    const std::unique_ptr<talvo::IAudioProcessor> processor = CreateNoiseCancellation(*sdk);
    if (!processor) return Fail("no processor", "see the log in " + params.storage_dir + "/logs");
    Convert(*processor, microphone, line);
  } catch (const std::exception& error) {
    return Fail("the SDK can't start", error.what());
  }
}
