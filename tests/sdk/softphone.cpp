// A host in a process of its own, which a test steers and may kill. It knows nothing but the public interface.
//
//   tests_sdk_softphone STORAGE MODELS
//
// It creates an SDK and says "started". Then it answers each line of its input with one line:
//
//   login KEY   "done", or "failed: " and why
//   logout      likewise
//   models      waits for two reports of models and gives all so far: "3.0 not ready; 3.0 ready; "
//   call KEYS   three seconds in which these keys are pressed: "converted; 0428# is [NUMBER]#; "
//   end         lets go of the SDK, tells how many milliseconds that took, and ends
//
// The end of the input ends it too, so it never outlives its test.
#include <chrono>
#include <exception>
#include <iostream>
#include <memory>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "models/keypad.h"
#include "support/received.h"
#include "talvo/sdk.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using Reports = support::Received<std::string>;

constexpr std::size_t kRate = 16000;
constexpr std::size_t kFrame = kRate / 100;

std::string Joined(const std::vector<std::string>& reports) {
  return std::accumulate(reports.begin(), reports.end(), std::string());
}

std::string Outcome(const SdkResult& result) {
  return result.success ? "done" : "failed: " + result.message;
}

std::string Call(ITalvoSdk& sdk, const std::string& keys) {
  Reports turns;
  const auto on_turn = [&](TextFrame&& frame) {
    for (const TranscriptSegment& turn : frame.transcript_data_.complete)
      turns.Add(turn.text + " is " + turn.redacted_text + "; ");
  };
  auto converter = sdk.CreateAudioProcessor(
      {.audio_attributes = {.sampling_rate = kRate, .model_name = "nc", .cloud_inferencing = false}});
  auto transcriber =
      sdk.CreateAudioProcessor({.audio_attributes = {.sampling_rate = kRate, .model_name = "stt"},
                                .asr_attributes = ASRAttributes{.redaction = true, .callback_ = on_turn}});
  if (!converter || !transcriber) return "failed: no processor";

  std::vector<float> sound = test::KeypadTurn(keys);
  sound.resize(3 * kRate);
  std::size_t converted = 0;
  for (std::size_t done = 0; done < sound.size(); done += kFrame) {
    converted += converter->ProcessFrame({&sound[done], kFrame}).frame_count;
    transcriber->ProcessFrame({&sound[done], kFrame});
    std::this_thread::sleep_for(10ms);  // makes up for no lost time: a burst would overrun the models
  }
  converter.reset();
  transcriber.reset();
  return (converted > 0 ? "converted; " : "silent; ") + Joined(turns.All());
}

void Run(const std::string& storage_dir, const std::string& models_dir) {
  Reports models;
  InitParams params;
  params.storage_dir = storage_dir;
  params.models_dir = models_dir;
  params.events.model_ready_notify = [&](const std::vector<ModelReadyStatus>& statuses) {
    for (const ModelReadyStatus& model : statuses)
      models.Add(model.model_version + (model.is_ready ? " ready; " : " not ready; "));
  };
  std::shared_ptr<ITalvoSdk> sdk = CreateTalvoSdk(params);
  std::cout << "started" << std::endl;

  for (std::string line; std::getline(std::cin, line) && line != "end"; std::cout << std::endl) {
    const std::string argument = line.substr(line.find(' ') + 1);
    if (line.starts_with("login ")) std::cout << Outcome(sdk->ActivateApiKey(argument));
    if (line == "logout") std::cout << Outcome(sdk->DeactivateUser());
    if (line == "models") std::cout << Joined(models.Await(2));
    if (line.starts_with("call ")) std::cout << Call(*sdk, argument);
  }

  const auto begin = std::chrono::steady_clock::now();
  sdk.reset();
  std::cout << (std::chrono::steady_clock::now() - begin) / 1ms << std::endl;
}

}  // namespace
}  // namespace talvo

int main(int argc, char** argv) {
  if (argc != 3) return 2;
  try {
    talvo::Run(argv[1], argv[2]);
  } catch (const std::exception& error) {
    std::cout << "failed: " << error.what() << std::endl;
    return 1;
  }
}
