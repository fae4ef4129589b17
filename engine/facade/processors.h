// The audio processors that an SDK has given to its host. Either may go first, at any moment: the host's
// pointers stay valid when the SDK ends, and a processor may be destroyed inside its own callback.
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
