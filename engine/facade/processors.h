// The audio processors that an SDK has given to its host. Each is two objects around the one that works:
//
//   host -> Handle -> Closable -> RawAudioProcessor or RawAudioQsiProcessor
//                        ^
//   SDK -> Processors ...:   owns none
//
// Host and SDK may close it at any moment, also at once, and whoever does returns when it has ended:
//   - The host destroys its Handle. Inside a callback this returns at once: a thread that shares the Closable
//     closes it when the callback has returned.
//   - The SDK closes what still lives when it ends. The host's Handle stays valid and gives empty frames from
//     then on, and the last samples can still be read.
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
