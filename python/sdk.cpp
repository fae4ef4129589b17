// The class Sdk, and create_sdk, which makes it.
#include "talvo/sdk.h"

#include <nanobind/nanobind.h>
#include <nanobind/stl/string.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

#include "audio_processor.h"
#include "definitions.h"
#include "shared.h"

namespace nb = nanobind;

namespace talvo::python {
namespace {

using Sdk = PyShared<ITalvoSdk>;

// Records are taken by copy: other threads may change the Python object while the lock is released.
Sdk CreateSdk(InitParams init_params) {
  const GilReleased released;
  return Sdk(CreateTalvoSdk(init_params));
}

SdkResult ActivateApiKey(const Sdk& self, const std::string& api_key) {
  const GilReleased released;
  return self.get()->ActivateApiKey(api_key);
}

AudioProcessor CreateAudioProcessor(const Sdk& self, ProcessorAttributes attrs) {
  const GilReleased released;
  const std::shared_ptr<ITalvoSdk> sdk = self.get();
  std::unique_ptr<IAudioProcessor> processor = sdk->CreateAudioProcessor(attrs);
  if (!processor) {
    throw std::runtime_error(
        "create_audio_processor failed: the SDK returned no processor. Ensure the SDK is activated and the "
        "requested model is entitled to the activated user.");
  }
  return AudioProcessor(std::make_shared<Stream>(sdk, std::move(processor), attrs.audio_attributes.channels));
}

}  // namespace

void DefineSdk(nb::module_& module) {
  nb::class_<Sdk>(
      module, "Sdk",
      "Core Talvo SDK handle providing audio processing and user session management. Obtain via create_sdk.")
      .def_prop_ro(
          "version", [](const Sdk& self) { return self.get()->GetVersion(); }, "The SDK version string.")
      .def("activate_api_key", &ActivateApiKey, nb::arg("api_key"),
           "Activate the agent synchronously using an API key. Blocks until activation completes and returns "
           "an SdkResult.")
      .def("create_audio_processor", &CreateAudioProcessor, nb::arg("attrs"),
           "Create a buffer/stream audio processor for raw PCM processing. Requires the SDK to have been "
           "activated and the requested model to be entitled; blocks until ready.");

  module.def("create_sdk", &CreateSdk, nb::arg("init_params"),
             "Create a Talvo SDK object from InitParams (blocking; initialises the engine).");
}

}  // namespace talvo::python
