// An audio processor with what Python needs around it: any thread may push a frame at any time, samples stay
// as they are when the next frame is pushed, and the SDK lives as long as its processors.
#pragma once

#include <nanobind/nanobind.h>

#include <cstddef>
#include <memory>
#include <mutex>

#include "audio_frame.h"
#include "shared.h"
#include "talvo/sdk.h"

namespace talvo::python {

class Stream {
 public:
  Stream(std::shared_ptr<ITalvoSdk> sdk, std::unique_ptr<IAudioProcessor> processor, std::size_t channels);

  // Throws nanobind::value_error when the samples are not of all channels. Called without the interpreter's
  // lock.
  PyAudioFrame ProcessFrame(const PyAudioFrame& frame);

 private:
  const std::shared_ptr<ITalvoSdk> sdk_;
  const std::unique_ptr<IAudioProcessor> processor_;
  const std::size_t channels_;
  std::mutex mutex_;  // held until the converted samples are copied
};

using AudioProcessor = PyShared<Stream>;

}  // namespace talvo::python
