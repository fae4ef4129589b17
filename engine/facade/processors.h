// The audio processors that an SDK has given to its host. Each is two objects around the one that works:
//
//   host --owns--> Handle --shares--> Closable --owns--> RawAudioProcessor or RawAudioQsiProcessor
//   SDK --owns--> Processors --knows--^
//
// Host and SDK may both close it, at any moment and in any order, and both return when it has ended:
//   - The host destroys the Handle. Inside a callback this returns at once, and a thread of its own closes the
//     processor, which the Closable outlives for that.
//   - The SDK closes all that still live when it ends. The host keeps the Handle, which then returns empty
//     frames, and may still read the last samples.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "audio/frames/audio_processor_attributes.h"
#include "metering/raw_usage.h"
#include "talvo/init_params.h"
#include "talvo/processor.h"

namespace talvo {

class Processors {
 public:
  explicit Processors(RawUsageTracker& usage) : usage_(usage) {}

  // Throws when there is no model for these attributes or it can't be loaded.
  std::unique_ptr<IAudioProcessor> Create(const InitParamsBase& params, AudioProcessorAttributes attributes);

  // Ends the processors behind all pointers, which return empty frames from then on; transcripts that are
  // still on their way are lost. Called last.
  void CloseAll();

 private:
  class Closable;
  class Handle;

  RawUsageTracker& usage_;
  std::mutex mutex_;
  std::vector<std::weak_ptr<Closable>> living_;
};

}  // namespace talvo
