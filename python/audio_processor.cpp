// Pushing a frame, also while another thread closes the processor.
#include "audio_processor.h"

#include <stdexcept>
#include <utility>

#include "definitions.h"

namespace nb = nanobind;

namespace talvo::python {

// The processor is declared after the SDK, so it is destroyed first, while the SDK is still there.
Stream::Stream(std::shared_ptr<ITalvoSdk> sdk, std::unique_ptr<IAudioProcessor> processor,
               std::size_t channels)
    : sdk_(std::move(sdk)), processor_(std::move(processor)), channels_(channels) {}

PyAudioFrame Stream::ProcessFrame(const PyAudioFrame& frame) {
  const std::span<const float> samples = frame.Samples();
  // With 2 channels, 5 samples are refused and 6 make 3 frames. An empty array passes as 0 frames.
  if (samples.size() % channels_ != 0)
    throw nb::value_error("the samples are not a multiple of the channels");
  const std::lock_guard lock(mutex_);
  // The result, with its copy of the samples, is complete before the lock goes. Otherwise another
  // thread's call could overwrite the processor's buffer during the copying.
  return {processor_->ProcessFrame({samples.data(), samples.size() / channels_}), channels_};
}

namespace {

PyAudioFrame ProcessFrame(const AudioProcessor& self, const PyAudioFrame& frame) {
  // A share of its own keeps the stream alive through the call, even if close() comes in between.
  std::shared_ptr<Stream> stream = self.get();
  if (!stream) throw std::runtime_error("process_frame called on a closed AudioProcessor");
  // Taken after the check, which raises with the interpreter's lock held. An exception from the
  // stream passes the end of this object, which takes the lock back before the error becomes a
  // Python one.
  const GilReleased released;
  // Whoever closes the processor meanwhile leaves its end to this thread.
  return std::exchange(stream, nullptr)->ProcessFrame(frame);
}

}  // namespace

void DefineAudioProcessor(nb::module_& module) {
  nb::class_<AudioProcessor>(
      module, "AudioProcessor",
      "Buffer/stream audio processor. Accepts AudioFrame PCM pushed by the host and returns processed audio; "
      "obtain via create_audio_processor. Use as a context manager or call process_frame directly.")
      .def("process_frame", &ProcessFrame, nb::arg("frame"),
           "Push one chunk of raw PCM, at the pace of speech and a tenth of a second at most, and return the "
           "processed AudioFrame. Output lags input, so early calls return an empty frame (frame_count == 0) "
           "while the engine primes; after the last real input, push silence until as many samples have come "
           "out as went in, for a second at most. The returned samples are a copy, and stay valid.")
      .def("close", &AudioProcessor::close,
           "Stop and tear down the processor (joins the SDK output thread with the GIL released). "
           "Idempotent; called automatically on context exit.")
      .def("__enter__", [](nb::handle_t<AudioProcessor> self) { return self; })
      .def("__exit__", [](AudioProcessor& self, const nb::args&) {
        // Closes the processor whether or not the block raised; the arguments that describe the
        // exception aren't looked at.
        self.close();
        // False lets an exception from the with block go on to the caller.
        return false;
      });
}

}  // namespace talvo::python
